/*
 * Holds the state of the settings page and takes a player's key from typed text to a loaded
 * profile. On creation it restores the preferred launch section and, if a valid key is stored,
 * refreshes the player in the background. Typed and stored keys both pass through getApiDetails,
 * which hands the profile to the shared user controller; only a load started by the user goes on
 * to sign in to the cloud and upload. Removing the key undoes this, first on the page and then
 * step by step in the remote services.
 */
import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../config/registry.ts";
import type { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";
import { platform } from "../platform/platform.ts";
import { ApiCallsV1 } from "../providers/api/api_calls_v1.ts";
import { ApiError } from "../providers/api/api_error.ts";
import { clock } from "../utils/clock.ts";
import { logErrorToCrashlytics } from "../utils/crash_reports.ts";
import { errorText, log } from "../utils/log.ts";
import { prefs } from "../utils/prefs.ts";
import { showToast, toastColors } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";

/**
 * The position in this list is the number found in old stored values, so entries must not be
 * reordered. "2" gives "chaining", while "-1" and "99" find nothing and fall back to "profile".
 */
const gameSections = [
  "profile",
  "travel",
  "chaining",
  "loot",
  "friends",
  "stakeouts",
  "awards",
  "items",
  "rankedWars",
  "stockMarket",
  "wiki",
  "alerts",
  "settings",
  "about",
  "tips",
];

/** Older versions stored the section's place. */
export const launchSection = (stored: string) =>
  /^-?\d+$/.test(stored) ? (gameSections[Number(stored)] ?? "profile") : stored;

/**
 * Drops everything but ASCII letters and digits, inside the text too: " ab-12 c " becomes "ab12c".
 * Text made only of symbols becomes empty, which loadTypedKey ignores.
 */
export const sanitizeApiKey = (text: string) => text.trim().replace(/[^A-Za-z0-9]+/g, "");

/** The settings page: its search, and the entry of the player's key. */
export class SettingsPageState {
  searching = false;
  query = "";
  keyText = "";
  loading = false;
  /** The loaded player; null while none is. */
  profile: OwnProfileBasic | null = null;
  error: { reason: string; details: string } | null = null;
  cardOpen = false;
  defaultSection = "profile";
  restored = false;

  constructor() {
    // The profile is tracked by reference, so it has to be replaced as a whole; changing one of
    // its fields would not redraw the page. autoBind lets methods be passed on as bare event
    // handlers.
    makeAutoObservable(this, { profile: observableRef }, { autoBind: true });
    unawaited(this._restorePreferences(), "settings page");
  }

  startSearch() {
    this.searching = true;
  }
  search(query: string) {
    this.query = query;
  }
  stopSearch() {
    this.searching = false;
    this.query = "";
  }
  /**
   * The cut comes before the key is sanitized, so blanks and symbols count towards the 30
   * characters.
   */
  setKeyText(text: string) {
    this.keyText = text.slice(0, 30);
  }
  toggleCard() {
    this.cardOpen = !this.cardOpen;
  }
  changeDefaultSection(section: string) {
    this.defaultSection = section;
    unawaited(prefs.setDefaultSection(section), "default section");
  }

  private async _restorePreferences() {
    try {
      const section = launchSection(await prefs.getDefaultSection());
      runInAction(() => {
        this.defaultSection = section;
      });
      const user = the("UserController");
      if (user.isApiKeyValid) {
        this.setKeyText(user.apiKey);
        // Passing false keeps this a quiet refresh: no cloud setup, and the card is not closed on
        // success.
        unawaited(this.getApiDetails(user.apiKey, false), "API key");
      }
    } finally {
      // Runs even if reading the preferences throws, so the flag turns true either way. The key's
      // refresh isn't awaited and may still be going on.
      runInAction(() => {
        this.restored = true;
      });
    }
  }

  /** "Load", "Reload" and Enter in the key's field. */
  async loadTypedKey() {
    const key = sanitizeApiKey(this.keyText);
    if (key !== "") await this.getApiDetails(key, true);
  }

  async copyKey() {
    await platform().hand.copy(this.profile?.userApiKey ?? "");
    showToast({
      text: "API key copied to the clipboard, be careful!",
      color: toastColors.blue,
      seconds: 4,
    });
  }

  async removeKey() {
    // The page and the user controller are cleared before the first remote call, so a slow service
    // doesn't keep the old player on screen.
    this.keyText = "";
    this.profile = null;
    this.error = null;
    the("UserController").removeUser();
    // One that fails must not keep the others from being done.
    for (const step of [
      () => platform().push.deleteToken(),
      () => find("FirestoreHelper")?.deleteUserProfile(),
      () => platform().cloud.signOut(),
    ]) {
      try {
        // Awaited one at a time, so the sign-out starts only after the profile's deletion has
        // finished or failed.
        await step();
      } catch (error) {
        log(`Removing the key: ${errorText(error)}`);
      }
    }
  }

  /** Loads the player with this key. `userTriggered`: the player pressed a button, so the cloud side is set up too. */
  async getApiDetails(currentKey: string, userTriggered: boolean) {
    this._set({ loading: true });
    try {
      const answer = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: currentKey });
      if (answer instanceof ApiError) {
        // An answer with an error empties the profile and opens the card. A thrown exception,
        // handled in the catch below, only ends the loading state and leaves the previous profile
        // in place.
        this._set({
          loading: false,
          profile: null,
          cardOpen: true,
          error: { reason: answer.zendraErrorDetails, details: answer.kuvoErrorDetails },
        });
        // Only the game's "incorrect key" ends the login; a bad connection doesn't.
        if (answer.errorId === 2) the("UserController").removeUser();
        return;
      }
      const profile = { ...answer, userApiKey: currentKey, userApiKeyValid: true };
      the("UserController").setUserDetails(profile);
      this._set({ loading: false, error: null, profile });
      if (!userTriggered) return;
      this._set({ cardOpen: false });
      // Catches its own errors, so the first login is logged even when the cloud is out of reach.
      await this._setUpCloud(profile);
      await the("StatsController").logFirstLoginEver();
    } catch (error) {
      this._set({ loading: false });
      log(`KUVO Crash at LOAD API KEY. Error: ${errorText(error)}`);
      logErrorToCrashlytics("KUVO Crash at LOAD API KEY", error);
    }
  }

  private async _setUpCloud(profile: OwnProfileBasic) {
    try {
      const cloud = find("FirestoreHelper");
      const auth = find("AuthService");
      const known = await auth?.getUID();
      // An existing sign-in is reused; an anonymous one is made only when there is no UID yet.
      if (known?.uid) {
        log(`Settings: existing user UID ${known.uid}`);
      } else {
        const user = await auth?.signInAnon();
        if (user) {
          await cloud?.setUID(user.uid);
          log(`Settings: signed in with UID ${user.uid}`);
        } else {
          log("Settings: the anonymous sign-in failed, going on without the cloud services");
        }
      }
      await cloud?.uploadUsersProfileDetail(profile);
      await cloud?.uploadLastActiveTimeAndTokensToFirebase(clock.now());
      // Neither this nor the chat registration is awaited, so they don't hold up the end of the
      // login.
      unawaited(async () => cloud?.setVibrationPattern(await prefs.getVibrationPattern()), "vibration pattern");
      unawaited(() => find("SendbirdController")?.register(), "chat");
    } catch (error) {
      log(`Settings: the cloud operations failed: ${errorText(error)}`);
    }
  }

  /**
   * Code after an await no longer runs inside a MobX action. Going through this method makes it
   * one again and applies several fields in a single batch.
   */
  private _set(values: Partial<Pick<this, "loading" | "profile" | "error" | "cardOpen">>) {
    Object.assign(this, values);
  }
}
