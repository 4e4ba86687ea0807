import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { endSession } from "../web_view/session_cookie.ts";
import { NativeAuthProvider } from "./native_auth_provider.ts";
import { NativeUserProvider } from "./native_user_provider.ts";

declare module "../../config/registry.ts" {
  interface Known {
    NativeAuthProvider: NativeAuthProvider;
    NativeUserProvider: NativeUserProvider;
  }
}

/** The player's login to the game's website, by which the browser stays logged in. */
export const nativeLogin: Feature = {
  providers: {
    NativeAuthProvider: () => new NativeAuthProvider(),
    NativeUserProvider: () => new NativeUserProvider(),
  },
  started: () => the("NativeUserProvider").loadPreferences(),
  resumed: () => the("NativeUserProvider").loadPreferences(),
  playerChanged() {
    the("NativeUserProvider").take(null);
    return the("NativeUserProvider").loadPreferences();
  },
  async anotherPlayer(id) {
    the("NativeAuthProvider").forgetPlayer();
    await Promise.all([platform().gameLogin.forget(id), endSession()]);
  },
};
