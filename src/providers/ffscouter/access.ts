import { observable, runInAction } from "mobx";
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

const registrations = observable.box(0);
/** The service knows a key that it may have refused before. */
export const keyIsRegistered = () => runInAction(() => registrations.set(registrations.get() + 1));

/** In whose name the service is asked: what it refused to one, another may hear. Empty: nobody may ask. */
export const askerOfFFScouter = (): string =>
  mayAskFFScouter() ? `${the("UserController").alternativeFFScouterKey} ${registrations.get()}` : "";
