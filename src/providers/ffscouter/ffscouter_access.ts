import { observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/**
 * Whether the app may send requests to the FFScouter service and use its earlier responses: the service is configured,
 * remote configuration allows it, and the user has agreed and is signed in. Only the page on which the user agrees
 * and registers an API key sends requests before that.
 */
export function canUseFFScouter(): boolean {
  const settings = the("SettingsProvider");
  return (
    platform().config.serviceUrls.ffscouter !== undefined &&
    settings.ffScouterEnabledStatusRemoteConfig &&
    settings.ffScouterEnabledStatus === 1 &&
    // Requires a signed-in player. A separate API key for this service stays stored after a sign-out, but must not be
    // used until the user returns.
    the("UserController").apiKey !== ""
  );
}

/** Whether the chaining page has the tab in which the user searches for targets, and agrees to use the service. */
export const isFFScouterTabShown = (): boolean =>
  platform().config.serviceUrls.ffscouter !== undefined && the("SettingsProvider").targetFinderSectionEnabled;

const keyRegistrationCount = observable.box(0);
/**
 * Allows requests with an API key that the service has refused before. Call this once the service has registered it.
 */
export const forgetFFScouterKeyRefusal = () =>
  runInAction(() => keyRegistrationCount.set(keyRegistrationCount.get() + 1));

/**
 * Returns a text that changes with the API key and its registration, so that an earlier refusal no longer counts.
 * Empty: no requests are allowed.
 */
export const getFFScouterKeyRevisionIfUsable = (): string =>
  canUseFFScouter() ? `${the("UserController").alternativeFFScouterKey} ${keyRegistrationCount.get()}` : "";
