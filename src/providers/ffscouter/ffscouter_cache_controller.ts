import { computed, observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type FFScouterPlayerStats, StoredEstimate } from "../../models/ffscouter/player_stats.ts";
import { prefs } from "../../services/prefs.ts";
import { readStoredList } from "../../services/stored_list.ts";
import { type StrengthTone, toneOf } from "../../services/strength_tone.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { mayAskFFScouter } from "./access.ts";
import { errorCodes, FFScouterComm, mostIds } from "./ffscouter_comm.ts";

const daySeconds = 86_400;
const mostEntries = 3_000;

const oneDecimal = (value: number, unit: string) => `${value.toFixed(1)}${unit}`;
function formatBigNumber(value: number): string {
  if (value >= 1e9) return oneDecimal(value / 1e9, "B");
  if (value >= 1e6) return oneDecimal(value / 1e6, "M");
  return value < 1000 ? String(value) : oneDecimal(value / 1e3, "k");
}

/** What the service said about a player, and when. */
export class FFScouterCacheEntry {
  readonly stored: StoredEstimate;
  private _json: string | undefined;

  constructor(stored: StoredEstimate) {
    this.stored = stored;
  }

  /** Made once: all entries are written again whenever one is new. */
  get json(): string {
    this._json ??= writeJson(StoredEstimate.toJson(this.stored));
    return this._json;
  }
  get fairFight() {
    return this.stored.fairFight;
  }
  /** Estimated total of the battle stats. */
  get estimate() {
    return this.stored.bsEstimate;
  }
  get hasEstimate() {
    return (this.stored.bsEstimate ?? 0) > 0;
  }
  get isFresh() {
    return clock.since(this.stored.cachedAt * 1000) < daySeconds * 1000;
  }
  /** "12.5M" */
  get displayText(): string {
    const { bsEstimate, bsEstimateHuman } = this.stored;
    return bsEstimateHuman || (bsEstimate === null ? "N/A" : formatBigNumber(bsEstimate));
  }

  /** Red: clearly stronger than who has `totalStats`; green: clearly weaker; orange: about the same, or unknown. */
  ffsColor(totalStats: number): StrengthTone {
    return this.stored.bsEstimate === null ? "orange" : toneOf(this.stored.bsEstimate, totalStats);
  }
}

/**
 * The latest estimate of every player whom a card has shown, also from earlier runs. Views that read `get` are redrawn
 * when a newer one arrives, and when the player switches the service off.
 */
export class FFScouterCacheController {
  private readonly _entries = observable.map<number, FFScouterCacheEntry>([], { deep: false });
  private readonly _mayAsk = computed(mayAskFFScouter);
  /** Players whom the service is still to be asked about, or is being asked about: each once, however many cards ask. */
  private readonly _questions = new Map<number, PromiseWithResolvers<boolean>>();
  private _isAsking = false;
  private _restoring: Promise<void> | undefined;
  private readonly _pace: { gatherMs: number; pauseMs: number };

  /** The service wants `pauseMs` between two requests; cards that appear within `gatherMs` share the first one. */
  constructor(pace = { gatherMs: 50, pauseMs: 3000 }) {
    this._pace = pace;
  }

  /** Thousands of scores take a phone a moment: they are read when the first card wants one, not at the start. */
  get restored(): Promise<void> {
    this._restoring ??= this._restore().catch((error) => log(`The battle scores can't be read: ${errorText(error)}`));
    return this._restoring;
  }

  /** The estimate, however old. Nothing while the service is switched off. */
  get(playerId: number): FFScouterCacheEntry | undefined {
    if (!this._mayAsk.get()) return undefined;
    void this.restored;
    const entry = this._entries.get(playerId);
    return entry?.hasEstimate ? entry : undefined;
  }

  /** Asked within a day, also when the service knew nothing. */
  hasFresh(playerId: number): boolean {
    return this._mayAsk.get() && this._entries.get(playerId)?.isFresh === true;
  }

  /** Asks about those whom nobody has asked about within a day. Resolves with how many of them have an answer now. */
  async ensureFresh(playerIds: readonly number[]): Promise<number> {
    if (!mayAskFFScouter()) return 0;
    await this.restored;
    const lacking = new Set(playerIds.filter((id) => Number.isSafeInteger(id) && id > 0 && !this.hasFresh(id)));
    const answers = [...lacking].map((id) => {
      const question = this._questions.get(id) ?? Promise.withResolvers<boolean>();
      this._questions.set(id, question);
      return question.promise;
    });
    if (answers.length > 0 && !this._isAsking) unawaited(this._askAll(), "battle scores");
    return (await Promise.all(answers)).filter((answered) => answered).length;
  }

  async clearCache() {
    await this.restored;
    runInAction(() => this._entries.clear());
    await this._save();
  }

  private async _askAll() {
    this._isAsking = true;
    try {
      await pause(this._pace.gatherMs);
      while (this._questions.size > 0) {
        const ids = [...this._questions.keys()].slice(0, mostIds);
        const answered = mayAskFFScouter() && (await this._ask(ids));
        this._settle(answered ? ids : [...this._questions.keys()]);
        if (this._questions.size === 0) unawaited(this._save(), "battle scores");
        await pause(this._pace.pauseMs);
      }
    } finally {
      this._isAsking = false;
      this._settle([...this._questions.keys()]);
    }
  }

  /** False: the service will answer no further question either. */
  private async _ask(ids: number[]): Promise<boolean> {
    const user = the("UserController");
    const key = user.alternativeFFScouterKey;
    const answer = await FFScouterComm.getStats(key, ids);
    if (!answer.success) return answer.errorCode !== errorCodes.keyNotRegistered;
    // How fair a fight is depends on who asks: an answer for a former player is none.
    if (key === user.alternativeFFScouterKey) this._take(ids, answer.data);
    return true;
  }

  private _take(ids: number[], rows: FFScouterPlayerStats[]) {
    const cachedAt = clock.seconds();
    runInAction(() => {
      for (const { playerId, lastUpdated, ...row } of rows) {
        if (playerId === null) continue;
        this._hold({ ...row, playerId, lastUpdatedByFfscouter: lastUpdated, cachedAt });
      }
      // Whom it doesn't know it needn't be asked about again today.
      const answered = new Set(rows.map(({ playerId }) => playerId));
      for (const playerId of ids) {
        if (answered.has(playerId)) continue;
        this._hold({ ...(this._entries.get(playerId)?.stored ?? StoredEstimate.empty()), playerId, cachedAt });
      }
    });
  }

  private _hold(stored: StoredEstimate) {
    this._entries.set(stored.playerId, new FFScouterCacheEntry(stored));
  }

  private _settle(ids: number[]) {
    for (const id of ids) {
      this._questions.get(id)?.resolve(this.hasFresh(id));
      this._questions.delete(id);
    }
  }

  private async _save() {
    const surplus = this._entries.size - mostEntries;
    if (surplus > 0) {
      const byAge = [...this._entries.values()].sort((one, other) => one.stored.cachedAt - other.stored.cachedAt);
      runInAction(() => {
        for (const { stored } of byAge.slice(0, surplus)) this._entries.delete(stored.playerId);
      });
    }
    const worthy = [...this._entries.values()].filter((entry) => entry.hasEstimate || entry.isFresh);
    await prefs.setFFScouterStatsCache(`[${worthy.map(({ json }) => json).join()}]`);
  }

  private async _restore() {
    const stored = await readStoredList(
      "battle_scores_unreadable",
      await prefs.getFFScouterStatsCache(),
      StoredEstimate,
    );
    const entries = stored.map((one) => new FFScouterCacheEntry(one));
    runInAction(() => {
      for (const entry of entries) {
        if (entry.hasEstimate || entry.isFresh) this._entries.set(entry.stored.playerId, entry);
      }
    });
  }
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));
