import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { tellFeatures } from "../config/features.ts";
import { find } from "../config/registry.ts";
import {
  OwnProfileBasic,
  ownProfileBasicFromJson,
  ownProfileBasicToJson,
} from "../models/profile/own_profile_basic.ts";
import { Faction, Job } from "../models/profile/shared_blocks.ts";
import { prefs } from "../services/prefs.ts";
import { PrefsDatabase } from "../services/prefs_database.ts";
import { ofThePlayer } from "../services/prefs_table.ts";
import { errorText, keepOutOfLogs, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ApiCallsV1 } from "./api/api_calls_v1.ts";
import { ApiError } from "./api/api_error.ts";

type AlternativeKey = "alternativeOvikKey" | "alternativeZendraStatsKey" | "alternativeFFScouterKey";
const noKeys = { alternativeOvikKey: "", alternativeZendraStatsKey: "", alternativeFFScouterKey: "" };

/** Who the player is: the key that every call uses, the profile that came with it, and the keys for other services. */
export class UserController {
  /** Null until it is loaded; the blank profile without a user. */
  basic: OwnProfileBasic | null = null;
  apiKey = "";
  playerId = 0;
  playerName = "";
  alternativeOvikKeyEnabled = false;
  alternativeZendraStatsKeyEnabled = false;
  alternativeFFScouterKeyEnabled = false;
  /** What the player entered for each service; empty: it gets the game's key. */
  enteredKeys: Record<AlternativeKey, string> = noKeys;
  /** Completes once the game has answered at the start; the first screen doesn't wait for it. */
  refreshed: Promise<void> = Promise.resolve();
  /** Completes once the last player has left whatever knew them: nobody signs in to the cloud before. */
  left: Promise<void> = Promise.resolve();
  /** Completes once background work knows the present player, too. */
  saved: Promise<void> = Promise.resolve();
  private _factionId = 0;
  private _companyId = 0;
  /** Whose keys and stored things these are; 0: nobody has ever signed in. */
  private _lastPlayer = 0;

  constructor() {
    makeAutoObservable(
      this,
      { basic: observableRef, enteredKeys: observableRef, refreshed: false, left: false, saved: false },
      { autoBind: true },
    );
  }

  get isApiKeyValid() {
    return this.apiKey !== "" && this.basic?.userApiKeyValid === true;
  }

  /** 0: none. */
  get factionId() {
    return this._factionId;
  }
  set factionId(id: number) {
    this._factionId = id;
    const known = this.basic?.faction?.factionId ?? id;
    if (known !== id) this._keepUp({ faction: { ...Faction.empty(), factionId: id } });
    unawaited(noticeChange("Faction", id), "faction change");
  }
  get companyId() {
    return this._companyId;
  }
  set companyId(id: number) {
    this._companyId = id;
    const known = this.basic?.job?.companyId ?? id;
    if (known !== id) this._keepUp({ job: { ...Job.empty(), companyId: id } });
    unawaited(noticeChange("Company", id), "company change");
  }

  /** The key for that service: its own while that is switched on and entered, else the game's. */
  get alternativeOvikKey() {
    return (this.alternativeOvikKeyEnabled && this.enteredKeys.alternativeOvikKey) || this.apiKey;
  }
  set alternativeOvikKey(key: string) {
    this._enter({ alternativeOvikKey: key });
  }
  get alternativeZendraStatsKey() {
    return (this.alternativeZendraStatsKeyEnabled && this.enteredKeys.alternativeZendraStatsKey) || this.apiKey;
  }
  set alternativeZendraStatsKey(key: string) {
    this._enter({ alternativeZendraStatsKey: key });
  }
  get alternativeFFScouterKey() {
    return (this.alternativeFFScouterKeyEnabled && this.enteredKeys.alternativeFFScouterKey) || this.apiKey;
  }
  set alternativeFFScouterKey(key: string) {
    this._enter({ alternativeFFScouterKey: key });
  }

  /** Loads the stored user. The game is asked for news of them, see `refreshed`; without an answer the profile stays. */
  async loadPreferences() {
    this._become(await storedProfile());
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
      this._lastPlayer = lastPlayer;
      this._enter(keys);
      this._meet();
    });
    if (this.basic?.userApiKeyValid) this.refreshed = this._refresh();
    unawaited(this.refreshed, "player");
  }

  /** Makes this the user; the caller has set key and validity in the profile. */
  setUserDetails(basic: OwnProfileBasic) {
    this._save(ownProfileBasicToJson(basic));
    this._change(basic);
  }

  /** Nobody plays, but all waits for the last player: the game no longer takes their key, and they may have a new one. */
  removeUser() {
    this._save("");
    this._change(OwnProfileBasic.empty());
  }

  /** The player takes their key out: nothing goes on for them outside this device. */
  removeKey(): Promise<void> {
    this.removeUser();
    this._leave();
    return this.left;
  }

  private _leave() {
    const before = this.left;
    const leave = async () => {
      let again: Promise<void> | undefined;
      // The host may have been away: one that was started anew has heard nothing of it, and this page ends soon.
      const stop = find("PageLink")?.state.listen((state) => {
        if (state === "restarted") again = tellFeatures("keyRemoved");
      });
      await tellFeatures("keyRemoved");
      await again;
      stop?.();
      await before;
    };
    this.left = leave();
  }

  /** All in one go, so that nobody sees one player's things beside another one's name. */
  private _change(basic: OwnProfileBasic) {
    const former = this.playerId;
    this._become(basic);
    if (former === this.playerId) return;
    unawaited(tellFeatures("playerChanged", this.playerId), "change of players");
    this._meet();
  }

  /** The last player is remembered also while nobody is signed in: what is theirs waits for them and serves nobody else. */
  private _meet() {
    const { playerId, _lastPlayer: last } = this;
    if (playerId === 0 || playerId === last) return;
    this._lastPlayer = playerId;
    if (last === 0) {
      unawaited(prefs.setAlternativeKeysPlayer(playerId), "last player");
      return;
    }
    this._leave();
    this.enteredKeys = noKeys;
    const gone = [
      this.left,
      ...Object.keys(ofThePlayer).map((key) => PrefsDatabase.remove(key)),
      tellFeatures("anotherPlayer", playerId),
    ];
    // Only then: if the page is closed before, the next start does it again.
    const remember = async () => {
      await Promise.all(gone);
      if (playerId === this._lastPlayer) await prefs.setAlternativeKeysPlayer(playerId);
    };
    // With the former player's things it would take what the cloud has of this one by then.
    this.left = remember().catch((error) => log(`What was another player's: ${errorText(error)}`));
  }

  /** By the stored profile the next start knows the player, also while the game is away. */
  private _keepUp(news: Partial<OwnProfileBasic>) {
    this.basic = { ...this.basic!, ...news };
    this._save(ownProfileBasicToJson(this.basic));
  }

  private async _refresh() {
    const userApiKey = this.apiKey;
    const fresh = await ApiCallsV1.getOwnProfileBasic();
    // Meanwhile the player may have entered another key, or none.
    if (fresh instanceof ApiError || userApiKey !== this.apiKey) return;
    this.setUserDetails({ ...fresh, userApiKey, userApiKeyValid: true });
  }

  private _become(basic: OwnProfileBasic) {
    this.basic = basic;
    this.apiKey = basic.userApiKey;
    keepOutOfLogs(this.apiKey.trim());
    this.playerId = basic.playerId ?? 0;
    this.playerName = basic.name ?? "";
    if (basic.faction?.factionId != null) this.factionId = basic.faction.factionId;
    if (basic.job?.companyId != null) this.companyId = basic.job.companyId;
  }

  private _enter(keys: Partial<Record<AlternativeKey, string>>) {
    const trimmed = Object.entries(keys).map(([name, key]) => [name, secret(key)]);
    this.enteredKeys = { ...this.enteredKeys, ...Object.fromEntries(trimmed) };
  }

  private _save(details: string) {
    this.saved = prefs.setOwnDetails(details);
    unawaited(this.saved, "own details");
  }
}

const kinds = {
  Faction: { last: prefs.getLastKnownFaction, keep: prefs.setLastKnownFaction },
  Company: { last: prefs.getLastKnownCompany, keep: prefs.setLastKnownCompany },
} as const;

/** Every refresh of the profile sets the ids; only one that differs from the last known is news. */
async function noticeChange(what: keyof typeof kinds, id: number) {
  const { last, keep } = kinds[what];
  const known = await last();
  if (known === id) return;
  log(`${what} changed from ${known} to ${id}!!`);
  unawaited(keep(id), `last known ${what}`);
  await tellFeatures(`another${what}`, id);
}

function secret(key: string): string {
  const trimmed = key.trim();
  keepOutOfLogs(trimmed);
  return trimmed;
}

async function storedProfile(): Promise<OwnProfileBasic> {
  const details = await prefs.getOwnDetails();
  if (details === "") return OwnProfileBasic.empty();
  try {
    return ownProfileBasicFromJson(details);
  } catch (error) {
    log(`The stored profile can't be read: ${errorText(error)}`);
    return OwnProfileBasic.empty();
  }
}
