import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/**
 * Whether anything may be asked of the battle-score service, and anything that it once said be used: it exists, the
 * server allows it, the player has agreed and there is a key for it. Only the page where the player agrees and sets up
 * that key asks it before.
 */
export function mayAskFFScouter(): boolean {
  const settings = the("SettingsProvider");
  return (
    platform().config.services.ffscouter !== undefined &&
    settings.ffScouterEnabledStatusRemoteConfig &&
    settings.ffScouterEnabledStatus === 1 &&
    the("UserController").alternativeFFScouterKey !== ""
  );
}
