import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/**
 * Whether anything may be asked of the battle-score service, and anything that it once said be used: it exists, the
 * server allows it, and the player has agreed and is signed in. Only the page where the player agrees and sets up a key
 * for it asks it before.
 */
export function mayAskFFScouter(): boolean {
  const settings = the("SettingsProvider");
  return (
    platform().config.services.ffscouter !== undefined &&
    settings.ffScouterEnabledStatusRemoteConfig &&
    settings.ffScouterEnabledStatus === 1 &&
    // A key of the service's own stays for a player who comes back, but serves nobody meanwhile.
    the("UserController").apiKey !== ""
  );
}
