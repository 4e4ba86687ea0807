import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { runHookInAllFeatures } from "../config/features.ts";
import { find } from "../config/registry.ts";
import {
  OwnProfileBasic,
  ownProfileBasicFromJson,
  ownProfileBasicToJson,
} from "../models/profile/own_profile_basic.ts";
import { Faction, Job } from "../models/profile/shared_blocks.ts";
import { prefs } from "../services/prefs.ts";
import { PrefsDatabase } from "../services/prefs_database.ts";
import { defaultAccountSettings } from "../services/prefs_table.ts";
import { errorText, keepOutOfLogs, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ApiCallsV1 } from "./api/api_calls_v1.ts";
import { ApiError } from "./api/api_error.ts";

type AlternativeKeyFieldName = "alternativeOvikKey" | "alternativeZendraStatsKey" | "alternativeFFScouterKey";
const emptyAlternativeKeys = { alternativeOvikKey: "", alternativeZendraStatsKey: "", alternativeFFScouterKey: "" };

/** The signed-in player: the API key for all requests, the basic profile, and the keys for other services. */
export class UserController {
  /** Null until loaded. An empty profile while nobody is signed in. */
  basic: OwnProfileBasic | null = null;
  apiKey = "";
  /** Whether nobody is signed in because the game has rejected the last player's API key. */
  isApiKeyRejected = false;
  playerId = 0;
  playerName = "";
  alternativeOvikKeyEnabled = false;
  alternativeZendraStatsKeyEnabled = false;
  alternativeFFScouterKeyEnabled = false;
  /** The keys that the user entered for other services. A service with an empty key gets the game's API key. */
  enteredAlternativeKeys: Record<AlternativeKeyFieldName, string> = emptyAlternativeKeys;
  /**
   * Resolves when the refresh of the profile at start-up has ended, even if it failed. The first screen doesn't wait
   * for this.
   */
  whenProfileRefreshEnded: Promise<void> = Promise.resolve();
  #isCheckingRejectedKey = false;
  /** Resolves once the previous player is signed out everywhere. The next player's cloud sign-in waits for this. */
  whenPreviousPlayerSignedOut: Promise<void> = Promise.resolve();
  /** Resolves once the profile is stored, from where background work reads the current player. */
  whenProfileSaved: Promise<void> = Promise.resolve();
  private _factionId = 0;
  private _companyId = 0;
  /** Id of the last signed-in player, to whom the stored keys and data belong; 0: nobody has ever signed in. */
  private _lastPlayerId = 0;

  constructor() {
    makeAutoObservable(
      this,
      {
        basic: observableRef,
        enteredAlternativeKeys: observableRef,
        whenProfileRefreshEnded: false,
        whenPreviousPlayerSignedOut: false,
        whenProfileSaved: false,
      },
      { autoBind: true },
    );
  }

  get isApiKeyValid() {
    return this.apiKey !== "" && this.basic?.userApiKeyValid === true;
  }

  /** Id of the user's faction, or 0 if they have none. Each change is saved, and runs the features' `onFactionChanged`. */
  get factionId() {
    return this._factionId;
  }
  set factionId(id: number) {
    this._setFaction(id, { ...Faction.createEmptyRecord(), factionId: id });
  }
  private _setFaction(id: number, faction: Faction) {
    this._factionId = id;
    const storedFactionId = this.basic?.faction?.factionId ?? id;
    if (storedFactionId !== id) this._changeAndSaveProfile({ faction });
    unawaited(notifyFeaturesIfFactionOrCompanyChanged("Faction", id), "faction change");
  }
  /** Id of the user's company, or 0 if they have none. A new id is also saved and reported to all features. */
  get companyId() {
    return this._companyId;
  }
  set companyId(id: number) {
    this._setJob(id, { ...Job.createEmptyRecord(), companyId: id });
  }
  private _setJob(companyId: number, job: Job) {
    this._companyId = companyId;
    const storedCompanyId = this.basic?.job?.companyId ?? companyId;
    if (storedCompanyId !== companyId) this._changeAndSaveProfile({ job });
    unawaited(notifyFeaturesIfFactionOrCompanyChanged("Company", companyId), "company change");
  }

  /** The key for this service: the entered key if that is enabled and not empty, otherwise the game's API key. */
  get alternativeOvikKey() {
    return (this.alternativeOvikKeyEnabled && this.enteredAlternativeKeys.alternativeOvikKey) || this.apiKey;
  }
  set alternativeOvikKey(key: string) {
    this._setEnteredAlternativeKeys({ alternativeOvikKey: key });
  }
  get alternativeZendraStatsKey() {
    return (
      (this.alternativeZendraStatsKeyEnabled && this.enteredAlternativeKeys.alternativeZendraStatsKey) || this.apiKey
    );
  }
  set alternativeZendraStatsKey(key: string) {
    this._setEnteredAlternativeKeys({ alternativeZendraStatsKey: key });
  }
  get alternativeFFScouterKey() {
    return (this.alternativeFFScouterKeyEnabled && this.enteredAlternativeKeys.alternativeFFScouterKey) || this.apiKey;
  }
  set alternativeFFScouterKey(key: string) {
    this._setEnteredAlternativeKeys({ alternativeFFScouterKey: key });
  }

  /**
   * Loads the stored player, then starts to refresh the profile from the game. If that fails, the stored profile stays.
   */
  async loadPreferences() {
    this._setProfile(await loadStoredProfile());
    const enabledFlags = {
      alternativeOvikKeyEnabled: await prefs.getAlternativeOvikKeyEnabled(),
      alternativeZendraStatsKeyEnabled: await prefs.getAlternativeZendraStatsKeyEnabled(),
      alternativeFFScouterKeyEnabled: await prefs.getAlternativeFFScouterKeyEnabled(),
    };
    const alternativeKeys = {
      alternativeOvikKey: await prefs.getAlternativeOvikKey(),
      alternativeZendraStatsKey: await prefs.getAlternativeZendraStatsKey(),
      alternativeFFScouterKey: await prefs.getAlternativeFFScouterKey(),
    };
    const lastPlayerId = await prefs.getLastPlayerId();
    const isApiKeyRejected = !this.isApiKeyValid && (await prefs.getApiKeyRejected());
    runInAction(() => {
      this.isApiKeyRejected = isApiKeyRejected;
      Object.assign(this, enabledFlags);
      this._lastPlayerId = lastPlayerId;
      this._setEnteredAlternativeKeys(alternativeKeys);
      this._deleteDataIfPlayerChanged();
    });
    if (this.basic?.userApiKeyValid) this.whenProfileRefreshEnded = this._refreshProfile();
    unawaited(this.whenProfileRefreshEnded, "player");
  }

  /** Signs a player in. `basic` already contains the API key and whether it is valid. */
  setUserDetails(basic: OwnProfileBasic) {
    this._setAndStoreApiKeyRejected(false);
    this._saveProfile(ownProfileBasicToJson(basic));
    this._setProfileAndNotifyIfPlayerChanged(basic);
  }

  /**
   * Stores newer values that any request has brought, such as battle stats. All comparisons with other players use them,
   * and the app may stay open for days.
   */
  updateProfile(newerValues: Partial<OwnProfileBasic>) {
    const newProfile = { ...this.basic!, ...newerValues, userApiKey: this.apiKey, userApiKeyValid: true };
    // Ignores a late response about a player who is no longer signed in.
    if (this.playerId === 0 || newProfile.playerId !== this.playerId) return;
    // Ignores unchanged values, because each new profile redraws all lists that compare players with the user.
    if (ownProfileBasicToJson(newProfile) !== ownProfileBasicToJson(this.basic!)) this.setUserDetails(newProfile);
  }

  /** Signs the user out but keeps their data, as they may return with a new API key. */
  removeUser() {
    this._saveProfile("");
    this._setProfileAndNotifyIfPlayerChanged(OwnProfileBasic.createEmptyRecord());
  }

  /**
   * Signs the user out and opens the form for a new API key if the game rejects this one a second time. A single wrong
   * response among thousands must not cost users their key. Does nothing if it isn't the user's key, for example because
   * they have changed it during the request.
   */
  async signOutIfKeyRejected(rejectedKey: string) {
    if (this.apiKey === "" || rejectedKey !== this.apiKey || this.#isCheckingRejectedKey) return;
    this.#isCheckingRejectedKey = true;
    const profileResponse = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: rejectedKey });
    this.#isCheckingRejectedKey = false;
    if (!(profileResponse instanceof ApiError && profileResponse.isKeyRejected) || rejectedKey !== this.apiKey) return;
    this._setAndStoreApiKeyRejected(true);
    this.removeUser();
    find("DrawerPageState")?.openApiKeyForm();
  }

  /** Signs the user out because they removed their API key. Also stops everything that other servers do for them. */
  removeUserAndSignOutOfServers(): Promise<void> {
    this._setAndStoreApiKeyRejected(false);
    this.removeUser();
    this._signPreviousPlayerOutOfServers();
    return this.whenPreviousPlayerSignedOut;
  }

  /** Lets all features sign the previous player out of other servers, e.g. of the chat and the alerts. */
  private _signPreviousPlayerOutOfServers() {
    const previousSignOut = this.whenPreviousPlayerSignedOut;
    const signOut = async () => {
      let repeatedSignOut: Promise<void> | undefined;
      // If the host restarts meanwhile, the requests to sign out are lost. Repeats them at once, because the user may
      // soon close the app.
      const stopListening = find("HostConnection")?.stateStream.listenWithCurrentValue((state) => {
        if (state === "restarted") repeatedSignOut = runHookInAllFeatures("onPreviousPlayerSignedOut");
      });
      await runHookInAllFeatures("onPreviousPlayerSignedOut");
      await repeatedSignOut;
      stopListening?.();
      await previousSignOut;
    };
    this.whenPreviousPlayerSignedOut = signOut();
  }

  /**
   * Sets the profile, and notifies all features if it belongs to another player than before. Changes all fields in one
   * synchronous step, so that views never show one player's data beside another player's name.
   */
  private _setProfileAndNotifyIfPlayerChanged(basic: OwnProfileBasic) {
    const previousPlayerId = this.playerId;
    this._setProfile(basic);
    if (previousPlayerId === this.playerId) return;
    unawaited(runHookInAllFeatures("onSignInOrOut", this.playerId), "change of players");
    this._deleteDataIfPlayerChanged();
  }

  /**
   * Deletes the previous player's data if another player has signed in. While nobody is signed in, the data is kept for
   * the previous player's return.
   */
  private _deleteDataIfPlayerChanged() {
    const { playerId, _lastPlayerId: previousPlayerId } = this;
    if (playerId === 0 || playerId === previousPlayerId) return;
    this._lastPlayerId = playerId;
    if (previousPlayerId === 0) {
      unawaited(prefs.setLastPlayerId(playerId), "last player");
      return;
    }
    this._signPreviousPlayerOutOfServers();
    this.enteredAlternativeKeys = emptyAlternativeKeys;
    const deletions = [
      this.whenPreviousPlayerSignedOut,
      ...Object.keys(defaultAccountSettings).map((key) => PrefsDatabase.remove(key)),
      runHookInAllFeatures("onDifferentPlayerSignedIn", playerId),
    ];
    // Stores the new player last: if the page closes before the previous player's data is deleted, the next start
    // deletes it again.
    const storeNewPlayer = async () => {
      await Promise.all(deletions);
      if (playerId === this._lastPlayerId) await prefs.setLastPlayerId(playerId);
    };
    // Delays the cloud sign-in until the new player is stored. Otherwise the next start could repeat the deletion and
    // remove this player's cloud data.
    this.whenPreviousPlayerSignedOut = storeNewPlayer().catch((error) =>
      log(`Error deleting the previous player's data: ${errorText(error)}`),
    );
  }

  /** Changes the profile and saves it, so that the next start has the new data even if the game is unavailable. */
  private _changeAndSaveProfile(changes: Partial<OwnProfileBasic>) {
    this.basic = { ...this.basic!, ...changes };
    this._saveProfile(ownProfileBasicToJson(this.basic));
  }

  private async _refreshProfile() {
    const userApiKey = this.apiKey;
    const fetchedProfile = await ApiCallsV1.getOwnProfileBasic();
    // Ignores the profile if the user has changed or deleted their API key during the request.
    if (fetchedProfile instanceof ApiError || userApiKey !== this.apiKey) return;
    this.setUserDetails({ ...fetchedProfile, userApiKey, userApiKeyValid: true });
  }

  private _setProfile(basic: OwnProfileBasic) {
    this.basic = basic;
    this.apiKey = basic.userApiKey;
    keepOutOfLogs(this.apiKey.trim());
    this.playerId = basic.playerId ?? 0;
    this.playerName = basic.name ?? "";
    this.setFactionAndCompanyIfKnown(basic);
  }

  /**
   * Sets faction and company from one of the game's responses about the user. What the response lacks stays as it is.
   */
  setFactionAndCompanyIfKnown({ faction, job }: Pick<OwnProfileBasic, "faction" | "job">) {
    if (faction?.factionId != null) this._setFaction(faction.factionId, faction);
    if (job?.companyId != null) this._setJob(job.companyId, job);
  }

  private _setAndStoreApiKeyRejected(isRejected: boolean) {
    if (this.isApiKeyRejected === isRejected) return;
    this.isApiKeyRejected = isRejected;
    unawaited(prefs.setApiKeyRejected(isRejected), "API key");
  }

  private _setEnteredAlternativeKeys(keys: Partial<Record<AlternativeKeyFieldName, string>>) {
    const trimmedKeys = Object.entries(keys).map(([name, key]) => [name, trimAndKeepOutOfLogs(key)]);
    this.enteredAlternativeKeys = { ...this.enteredAlternativeKeys, ...Object.fromEntries(trimmedKeys) };
  }

  private _saveProfile(details: string) {
    this.whenProfileSaved = prefs.setOwnDetails(details);
    unawaited(this.whenProfileSaved, "own details");
  }
}

/** Functions that load and store the ids of the user's last known faction and company. */
const factionAndCompanyIdStorage = {
  Faction: { load: prefs.getLastKnownFaction, store: prefs.setLastKnownFaction },
  Company: { load: prefs.getLastKnownCompany, store: prefs.setLastKnownCompany },
} as const;

/**
 * Reports a changed faction or company to all features. Every profile refresh sets the ids, so unchanged ones are
 * ignored.
 */
async function notifyFeaturesIfFactionOrCompanyChanged(groupKind: keyof typeof factionAndCompanyIdStorage, id: number) {
  const { load, store } = factionAndCompanyIdStorage[groupKind];
  const lastKnownId = await load();
  if (lastKnownId === id) return;
  log(`${groupKind} changed from ${lastKnownId} to ${id}!!`);
  unawaited(store(id), `last known ${groupKind}`);
  await runHookInAllFeatures(`on${groupKind}Changed`, id);
}

function trimAndKeepOutOfLogs(key: string): string {
  const trimmed = key.trim();
  keepOutOfLogs(trimmed);
  return trimmed;
}

async function loadStoredProfile(): Promise<OwnProfileBasic> {
  const details = await prefs.getOwnDetails();
  if (details === "") return OwnProfileBasic.createEmptyRecord();
  try {
    return ownProfileBasicFromJson(details);
  } catch (error) {
    log(`The stored profile can't be read: ${errorText(error)}`);
    return OwnProfileBasic.createEmptyRecord();
  }
}
