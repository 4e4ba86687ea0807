import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { logOutOfGameSite } from "../web_view/login_session.ts";
import { NativeAuthProvider } from "./native_auth_provider.ts";
import { NativeUserProvider } from "./native_user_provider.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    NativeAuthProvider: NativeAuthProvider;
    NativeUserProvider: NativeUserProvider;
  }
}

/** The user's login to the game's website, which keeps the in-app browser logged in. */
export const nativeLoginFeature = {
  lazyProviderFactories: {
    NativeAuthProvider: () => new NativeAuthProvider(),
    NativeUserProvider: () => new NativeUserProvider(),
  },
  onAppStarted: () => the("NativeUserProvider").loadPreferences(),
  onAppResumed: () => the("NativeUserProvider").loadPreferences(),
  onSignInOrOut() {
    the("NativeUserProvider").applyStoredLogin(null);
    return the("NativeUserProvider").loadPreferences();
  },
  async onDifferentPlayerSignedIn(id) {
    the("NativeAuthProvider").resetPlayerSettingsInMemory();
    await Promise.all([platform().gameLogin.deleteStoredLogin(id), logOutOfGameSite()]);
  },
} satisfies Feature;
