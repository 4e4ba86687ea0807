import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../config/registry.ts";
import {
  OwnProfileBasic,
  ownProfileBasicFromJson,
  ownProfileBasicToJson,
} from "../models/profile/own_profile_basic.ts";
import { prefs } from "../services/prefs.ts";
import { errorText, keepOutOfLogs, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ApiCallsV1 } from "./api/api_calls_v1.ts";
import { ApiError } from "./api/api_error.ts";
import { forgetNaturalNerves } from "./natural_nerve/natural_nerve.ts";
import { forgetAlertsOfOthers } from "./notifications/reminders.ts";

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
  private _factionId = 0;
  private _companyId = 0;
  /** Whose keys they are. */
  private _enteredBy = 0;

  constructor() {
    makeAutoObservable(
      this,
      { basic: observableRef, enteredKeys: observableRef, refreshed: false },
      { autoBind: true },
    );
  }

  get isApiKeyValid() {
    return this.apiKey !== "" && this.basic?.userApiKeyValid === true;
  }

  /** 0: none. Setting it tells the chat when it is another one than last time. */
  get factionId() {
    return this._factionId;
  }
  set factionId(id: number) {
    this._factionId = id;
    unawaited(noticeChange("Faction", id), "faction change");
  }
  get companyId() {
    return this._companyId;
  }
  set companyId(id: number) {
    this._companyId = id;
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
    const enteredBy = await prefs.getAlternativeKeysPlayer();
    runInAction(() => {
      Object.assign(this, switches);
      this._enteredBy = enteredBy;
      this._enter(keys);
    });
    if (this.basic?.userApiKeyValid) this.refreshed = this._refresh();
    unawaited(this.refreshed, "player");
  }

  /** Makes this the user; the caller has set key and validity in the profile. */
  setUserDetails(basic: OwnProfileBasic) {
    // Also when that one removed their key before.
    const former = this.playerId || this._enteredBy;
    const next = basic.playerId ?? 0;
    if (former !== 0 && former !== next) unawaited(forgetAlertsOfOthers(next), "alerts of the former player");
    if (this.playerId !== basic.playerId) unawaited(forgetPlayer(), "former player");
    this._become(basic);
    this._ownEnteredKeys();
    this._save(ownProfileBasicToJson(basic));
  }

  removeUser() {
    this._become(OwnProfileBasic.empty());
    this._save("");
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

  /** They stay for a player who comes back, but never serve another one. */
  private _ownEnteredKeys() {
    if (this._enteredBy === this.playerId) return;
    const isOther = this._enteredBy !== 0;
    this._enteredBy = this.playerId;
    unawaited(prefs.setAlternativeKeysPlayer(this.playerId), "alternative keys");
    if (!isOther) return;
    this.enteredKeys = noKeys;
    for (const forget of [
      prefs.setAlternativeOvikKey,
      prefs.setAlternativeZendraStatsKey,
      prefs.setAlternativeFFScouterKey,
      prefs.setFFScouterTargetsCache,
    ]) {
      unawaited(forget(""), "what was the other player's");
    }
    // Who agreed to the battle-score service was the other one, and how fair a fight is depends on who fights.
    const settings = find("SettingsProvider");
    if (settings) settings.ffScouterEnabledStatus = -1;
    unawaited(() => find("FFScouterCacheController")?.clearCache(), "battle scores");
    unawaited(async () => find("TargetsProvider")?.forgetFights(), "fights with targets");
    unawaited(async () => find("WarController")?.forgetFights(), "fights at war");
    find("UserScriptsProvider")?.forgetApiKeys();
    // The other one's faction shared them with its own members only.
    find("SpiesController")?.deleteSpies();
  }

  private _save(details: string) {
    unawaited(prefs.setOwnDetails(details), "own details");
  }
}

const kinds = {
  Faction: {
    last: prefs.getLastKnownFaction,
    keep: prefs.setLastKnownFaction,
    tell: "updatePushPreferencesAfterFactionChange",
  },
  Company: {
    last: prefs.getLastKnownCompany,
    keep: prefs.setLastKnownCompany,
    tell: "updatePushPreferencesAfterCompanyChange",
  },
} as const;

/** Every refresh of the profile sets the ids; only one that differs from the last known is news for the chat. */
async function noticeChange(what: keyof typeof kinds, id: number) {
  const { last, keep, tell } = kinds[what];
  const known = await last();
  if (known === id) return;
  log(`${what} changed from ${known} to ${id}!!`);
  unawaited(keep(id), `last known ${what}`);
  if (what === "Faction") unawaited(forgetNaturalNerves(), "natural nerves");
  if (id !== 0) await find("SendbirdController")?.[tell]();
}

/** What the dashboard keeps of a player between two runs must never pass for the next one's. */
async function forgetPlayer() {
  const settings = find("SettingsProvider");
  if (settings) Object.assign(settings, { oCrimeLastKnown: 0, playerInOCv2: false });
  await Promise.all([
    prefs.setEventsSave([]),
    prefs.setZendraStatsChartSave(""),
    prefs.setJobAddictionNextCallTime(0),
    forgetNaturalNerves(),
    find("GameCalendar")?.takePlayer(),
  ]);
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
