import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { notifyFeatures } from "../config/features.ts";
import { find } from "../config/registry.ts";
import {
  OwnProfileBasic,
  ownProfileBasicFromJson,
  ownProfileBasicToJson,
} from "../models/profile/own_profile_basic.ts";
import { Faction, Job } from "../models/profile/shared_blocks.ts";
import { prefs } from "../services/prefs.ts";
import { PrefsDatabase } from "../services/prefs_database.ts";
import { playerSettings } from "../services/prefs_table.ts";
import { errorText, keepOutOfLogs, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ApiCallsV1 } from "./api/api_calls_v1.ts";
import { ApiError } from "./api/api_error.ts";

type AlternativeKey = "alternativeOvikKey" | "alternativeZendraStatsKey" | "alternativeFFScouterKey";
const emptyKeys = { alternativeOvikKey: "", alternativeZendraStatsKey: "", alternativeFFScouterKey: "" };

/** The signed-in player: the API key for all requests, the basic profile, and the keys for other services. */
export class UserController {
  /** Null until loaded. An empty profile while nobody is signed in. */
  basic: OwnProfileBasic | null = null;
  apiKey = "";
  playerId = 0;
  playerName = "";
  alternativeOvikKeyEnabled = false;
  alternativeZendraStatsKeyEnabled = false;
  alternativeFFScouterKeyEnabled = false;
  /** The keys that the player entered for other services. A service with an empty key gets the game's API key. */
  enteredKeys: Record<AlternativeKey, string> = emptyKeys;
  /**
   * Resolves once the profile has been refreshed from the game after start-up. The first screen doesn't wait for this.
   */
  profileRefreshed: Promise<void> = Promise.resolve();
  /** Resolves once the previous player is signed out everywhere. The next player's cloud sign-in waits for this. */
  previousPlayerSignedOut: Promise<void> = Promise.resolve();
  /** Resolves once the profile is stored, from where background work reads the current player. */
  profileSaved: Promise<void> = Promise.resolve();
  private _factionId = 0;
  private _companyId = 0;
  /** Id of the last signed-in player, to whom the stored keys and data belong; 0: nobody has ever signed in. */
  private _lastPlayerId = 0;

  constructor() {
    makeAutoObservable(
      this,
      {
        basic: observableRef,
        enteredKeys: observableRef,
        profileRefreshed: false,
        previousPlayerSignedOut: false,
        profileSaved: false,
      },
      { autoBind: true },
    );
  }

  get isApiKeyValid() {
    return this.apiKey !== "" && this.basic?.userApiKeyValid === true;
  }

  /** 0: the player has no faction. */
  get factionId() {
    return this._factionId;
  }
  set factionId(id: number) {
    this._factionId = id;
    const storedFactionId = this.basic?.faction?.factionId ?? id;
    if (storedFactionId !== id) this._updateStoredProfile({ faction: { ...Faction.empty(), factionId: id } });
    unawaited(reportIdChange("Faction", id), "faction change");
  }
  get companyId() {
    return this._companyId;
  }
  set companyId(id: number) {
    this._companyId = id;
    const known = this.basic?.job?.companyId ?? id;
    if (known !== id) this._updateStoredProfile({ job: { ...Job.empty(), companyId: id } });
    unawaited(reportIdChange("Company", id), "company change");
  }

  /** The key for this service: the entered key if that is enabled and not empty, otherwise the game's API key. */
  get alternativeOvikKey() {
    return (this.alternativeOvikKeyEnabled && this.enteredKeys.alternativeOvikKey) || this.apiKey;
  }
  set alternativeOvikKey(key: string) {
    this._setEnteredKeys({ alternativeOvikKey: key });
  }
  get alternativeZendraStatsKey() {
    return (this.alternativeZendraStatsKeyEnabled && this.enteredKeys.alternativeZendraStatsKey) || this.apiKey;
  }
  set alternativeZendraStatsKey(key: string) {
    this._setEnteredKeys({ alternativeZendraStatsKey: key });
  }
  get alternativeFFScouterKey() {
    return (this.alternativeFFScouterKeyEnabled && this.enteredKeys.alternativeFFScouterKey) || this.apiKey;
  }
  set alternativeFFScouterKey(key: string) {
    this._setEnteredKeys({ alternativeFFScouterKey: key });
  }

  /**
   * Loads the stored player, then starts to refresh the profile from the game. If that fails, the stored profile stays.
   */
  async loadPreferences() {
    this._setProfile(await loadStoredProfile());
    const switches = {
      alternativeOvikKeyEnabled: await prefs.getAlternativeOvikKeyEnabled(),
      alternativeZendraStatsKeyEnabled: await prefs.getAlternativeZendraStatsKeyEnabled(),
      alternativeFFScouterKeyEnabled: await prefs.getAlternativeFFScouterKeyEnabled(),
    };
    const keys = {
      alternativeOvikKey: await prefs.getAlternativeOvikKey(),
      alternativeZendraStatsKey: await prefs.getAlternativeZendraStatsKey(),
      alternativeFFScouterKey: await prefs.getAlternativeFFScouterKey(),
    };
    const lastPlayer = await prefs.getAlternativeKeysPlayer();
    runInAction(() => {
      Object.assign(this, switches);
      this._lastPlayerId = lastPlayer;
      this._setEnteredKeys(keys);
      this._handleNewPlayer();
    });
    if (this.basic?.userApiKeyValid) this.profileRefreshed = this._refreshProfile();
    unawaited(this.profileRefreshed, "player");
  }

  /** Signs a player in. `basic` already contains the API key and whether it is valid. */
  setUserDetails(basic: OwnProfileBasic) {
    this._save(ownProfileBasicToJson(basic));
    this._changePlayer(basic);
  }

  /** Signs the player out but keeps their data: the game has rejected their API key, and they may enter a new one. */
  removeUser() {
    this._save("");
    this._changePlayer(OwnProfileBasic.empty());
  }

  /** Signs the player out because they deleted their API key. Also stops everything that other servers do for them. */
  removeKey(): Promise<void> {
    this.removeUser();
    this._signOutEverywhere();
    return this.previousPlayerSignedOut;
  }

  private _signOutEverywhere() {
    const previousSignOut = this.previousPlayerSignedOut;
    const signOut = async () => {
      let repeatedSignOut: Promise<void> | undefined;
      // If the host restarts during the sign-out, the request is lost. All features then repeat the sign-out at once,
      // as the page may close soon.
      const stopListening = find("HostConnection")?.state.listen((state) => {
        if (state === "restarted") repeatedSignOut = notifyFeatures("onKeyRemoved");
      });
      await notifyFeatures("onKeyRemoved");
      await repeatedSignOut;
      stopListening?.();
      await previousSignOut;
    };
    this.previousPlayerSignedOut = signOut();
  }

  /**
   * Changes all fields in one synchronous step, so that views never show one player's data beside another player's
   * name.
   */
  private _changePlayer(basic: OwnProfileBasic) {
    const previousPlayerId = this.playerId;
    this._setProfile(basic);
    if (previousPlayerId === this.playerId) return;
    unawaited(notifyFeatures("onPlayerChanged", this.playerId), "change of players");
    this._handleNewPlayer();
  }

  /**
   * Deletes the previous player's data if another player has signed in. While nobody is signed in, the data is kept for
   * the previous player's return.
   */
  private _handleNewPlayer() {
    const { playerId, _lastPlayerId: last } = this;
    if (playerId === 0 || playerId === last) return;
    this._lastPlayerId = playerId;
    if (last === 0) {
      unawaited(prefs.setAlternativeKeysPlayer(playerId), "last player");
      return;
    }
    this._signOutEverywhere();
    this.enteredKeys = emptyKeys;
    const deletions = [
      this.previousPlayerSignedOut,
      ...Object.keys(playerSettings).map((key) => PrefsDatabase.remove(key)),
      notifyFeatures("onAnotherPlayer", playerId),
    ];
    // Stored last: if the page closes before the previous player's data is deleted, the next start deletes it again.
    const storeNewPlayer = async () => {
      await Promise.all(deletions);
      if (playerId === this._lastPlayerId) await prefs.setAlternativeKeysPlayer(playerId);
    };
    // The cloud sign-in waits until the new player is stored. Otherwise the next start could repeat the deletion and
    // remove this player's cloud data.
    this.previousPlayerSignedOut = storeNewPlayer().catch((error) =>
      log(`What was another player's: ${errorText(error)}`),
    );
  }

  /** Updates the stored profile, so that the next start has the new data even if the game is unavailable. */
  private _updateStoredProfile(changes: Partial<OwnProfileBasic>) {
    this.basic = { ...this.basic!, ...changes };
    this._save(ownProfileBasicToJson(this.basic));
  }

  private async _refreshProfile() {
    const userApiKey = this.apiKey;
    const fetchedProfile = await ApiCallsV1.getOwnProfileBasic();
    // The player may have changed or deleted their API key during the request.
    if (fetchedProfile instanceof ApiError || userApiKey !== this.apiKey) return;
    this.setUserDetails({ ...fetchedProfile, userApiKey, userApiKeyValid: true });
  }

  private _setProfile(basic: OwnProfileBasic) {
    this.basic = basic;
    this.apiKey = basic.userApiKey;
    keepOutOfLogs(this.apiKey.trim());
    this.playerId = basic.playerId ?? 0;
    this.playerName = basic.name ?? "";
    if (basic.faction?.factionId != null) this.factionId = basic.faction.factionId;
    if (basic.job?.companyId != null) this.companyId = basic.job.companyId;
  }

  private _setEnteredKeys(keys: Partial<Record<AlternativeKey, string>>) {
    const trimmed = Object.entries(keys).map(([name, key]) => [name, trimSecretKey(key)]);
    this.enteredKeys = { ...this.enteredKeys, ...Object.fromEntries(trimmed) };
  }

  private _save(details: string) {
    this.profileSaved = prefs.setOwnDetails(details);
    unawaited(this.profileSaved, "own details");
  }
}

const lastKnownIds = {
  Faction: { last: prefs.getLastKnownFaction, keep: prefs.setLastKnownFaction },
  Company: { last: prefs.getLastKnownCompany, keep: prefs.setLastKnownCompany },
} as const;

/**
 * Reports a changed faction or company to all features. Every profile refresh sets the ids, so unchanged ones are
 * ignored.
 */
async function reportIdChange(what: keyof typeof lastKnownIds, id: number) {
  const { last, keep } = lastKnownIds[what];
  const known = await last();
  if (known === id) return;
  log(`${what} changed from ${known} to ${id}!!`);
  unawaited(keep(id), `last known ${what}`);
  await notifyFeatures(`onAnother${what}`, id);
}

function trimSecretKey(key: string): string {
  const trimmed = key.trim();
  keepOutOfLogs(trimmed);
  return trimmed;
}

async function loadStoredProfile(): Promise<OwnProfileBasic> {
  const details = await prefs.getOwnDetails();
  if (details === "") return OwnProfileBasic.empty();
  try {
    return ownProfileBasicFromJson(details);
  } catch (error) {
    log(`The stored profile can't be read: ${errorText(error)}`);
    return OwnProfileBasic.empty();
  }
}
