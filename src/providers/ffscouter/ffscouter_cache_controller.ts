import { computed, observable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type FFScouterPlayerStats, StoredBattleStatsEstimate } from "../../models/ffscouter/player_stats.ts";
import { prefs } from "../../services/prefs.ts";
import { parseStoredListSavingUnreadable } from "../../services/stored_list.ts";
import { getTotalStatsTone, type StrengthColor } from "../../services/strength_tone.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { canUseFFScouter } from "./ffscouter_access.ts";
import { FFScouterComm, ffScouterErrorCodeByName, maxIdsPerRequest } from "./ffscouter_comm.ts";

const daySeconds = 86_400;
const maxCacheEntries = 3_000;

const formatOneDecimalWithUnit = (value: number, unit: string) => `${value.toFixed(1)}${unit}`;
function formatBigNumber(value: number): string {
  if (value >= 1e9) return formatOneDecimalWithUnit(value / 1e9, "B");
  if (value >= 1e6) return formatOneDecimalWithUnit(value / 1e6, "M");
  return value < 1000 ? String(value) : formatOneDecimalWithUnit(value / 1e3, "k");
}

/** The service's last response about a player, and when it was fetched. */
export class FFScouterCacheEntry {
  readonly storedEstimate: StoredBattleStatsEstimate;
  private _cachedJson: string | undefined;

  constructor(stored: StoredBattleStatsEstimate) {
    this.storedEstimate = stored;
  }

  /** The entry as JSON. Cached, as all entries are written whenever one of them changes. */
  get entryAsJson(): string {
    this._cachedJson ??= writeJson(StoredBattleStatsEstimate.toJson(this.storedEstimate));
    return this._cachedJson;
  }
  get fairFight() {
    return this.storedEstimate.fairFight;
  }
  /** Estimated sum of the four battle stats. Null: unknown. */
  get estimatedTotalStats() {
    return this.storedEstimate.bsEstimate;
  }
  get hasEstimate() {
    return (this.storedEstimate.bsEstimate ?? 0) > 0;
  }
  get isFresh() {
    return clock.getMsSince(this.storedEstimate.cachedAt * 1000) < daySeconds * 1000;
  }
  /** The estimate as text, such as "12.5M". */
  get displayText(): string {
    const { bsEstimate, bsEstimateHuman } = this.storedEstimate;
    return bsEstimateHuman || (bsEstimate === null ? "N/A" : formatBigNumber(bsEstimate));
  }

  /**
   * Returns red if this player is clearly stronger than one with `totalStats`, green if clearly weaker, and orange if
   * about equal or unknown.
   */
  ffsColor(totalStats: number): StrengthColor {
    return this.storedEstimate.bsEstimate === null
      ? "orange"
      : getTotalStatsTone(this.storedEstimate.bsEstimate, totalStats);
  }
}

/**
 * Caches the estimated strength of every player whom a card has shown, also over restarts. Views that read `get` are
 * redrawn when a newer estimate arrives and when the user switches the service off.
 */
export class FFScouterCacheController {
  private readonly _entries = observable.map<number, FFScouterCacheEntry>([], { deep: false });
  private readonly _observableCanUseFFScouter = computed(canUseFFScouter);
  /** Pending and running requests by player id. Each player is requested once, however many cards need them. */
  private readonly _pendingRequestsByPlayerId = new Map<number, PromiseWithResolvers<boolean>>();
  private readonly _hasLastRequestFailed = observable.box(false);
  private _isRequestLoopRunning = false;
  private _cacheLoadPromise: Promise<void> | undefined;
  private readonly _gatherAndPauseDurations: { gatherMs: number; pauseMs: number };

  /**
   * `pauseMs` is the pause between two requests that the service demands. Cards that appear within `gatherMs` share the
   * first request.
   */
  constructor(gatherAndPauseDurations = { gatherMs: 50, pauseMs: 3000 }) {
    this._gatherAndPauseDurations = gatherAndPauseDurations;
  }

  /**
   * Loads the stored estimates when the first card needs one, not at start-up: thousands of them take a phone a moment.
   */
  get whenLazilyLoaded(): Promise<void> {
    this._cacheLoadPromise ??= this._load().catch((error) =>
      log(`The battle scores can't be read: ${errorText(error)}`),
    );
    return this._cacheLoadPromise;
  }

  /** Returns the last estimate, however old. Undefined: there is none, or the service is switched off. */
  get(playerId: number): FFScouterCacheEntry | undefined {
    if (!this._observableCanUseFFScouter.get()) return undefined;
    void this.whenLazilyLoaded;
    const entry = this._entries.get(playerId);
    return entry?.hasEstimate ? entry : undefined;
  }

  /** Whether the service was asked about this player within a day, even if it knew nothing. */
  hasFresh(playerId: number): boolean {
    return this._observableCanUseFFScouter.get() && this._entries.get(playerId)?.isFresh === true;
  }

  /**
   * Requests the players who haven't been requested within a day. Resolves with the number of players for whom that
   * succeeded.
   */
  async ensureFresh(playerIds: readonly number[]): Promise<number> {
    if (!canUseFFScouter()) return 0;
    await this.whenLazilyLoaded;
    const staleIds = new Set(playerIds.filter((id) => Number.isSafeInteger(id) && id > 0 && !this.hasFresh(id)));
    const requests = [...staleIds].map((id) => {
      const request = this._pendingRequestsByPlayerId.get(id) ?? Promise.withResolvers<boolean>();
      this._pendingRequestsByPlayerId.set(id, request);
      return request.promise;
    });
    if (requests.length > 0 && !this._isRequestLoopRunning) unawaited(this._requestPendingPlayers(), "battle scores");
    return (await Promise.all(requests)).filter((answered) => answered).length;
  }

  /** Whether the service was unavailable at the last request, so that a retry may help. */
  get isServiceUnavailable(): boolean {
    return this._observableCanUseFFScouter.get() && this._hasLastRequestFailed.get();
  }

  async clearCache() {
    await this.whenLazilyLoaded;
    runInAction(() => this._entries.clear());
    await this._save();
  }

  private async _requestPendingPlayers() {
    this._isRequestLoopRunning = true;
    try {
      await sleep(this._gatherAndPauseDurations.gatherMs);
      while (this._pendingRequestsByPlayerId.size > 0) {
        const ids = [...this._pendingRequestsByPlayerId.keys()].slice(0, maxIdsPerRequest);
        const canContinue = canUseFFScouter() && (await this._requestPlayers(ids));
        this._resolveRequests(canContinue ? ids : [...this._pendingRequestsByPlayerId.keys()]);
        if (this._pendingRequestsByPlayerId.size === 0) unawaited(this._save(), "battle scores");
        await sleep(this._gatherAndPauseDurations.pauseMs);
      }
    } finally {
      this._isRequestLoopRunning = false;
      this._resolveRequests([...this._pendingRequestsByPlayerId.keys()]);
    }
  }

  /**
   * Requests these players. Returns false if further requests are pointless, as the service doesn't know the API key.
   */
  private async _requestPlayers(ids: number[]): Promise<boolean> {
    const user = the("UserController");
    const key = user.alternativeFFScouterKey;
    const response = await FFScouterComm.getStats(key, ids);
    const isKeyUnknown = !response.success && response.errorCode === ffScouterErrorCodeByName.keyNotRegistered;
    runInAction(() => this._hasLastRequestFailed.set(!response.success && !isKeyUnknown));
    if (!response.success) return !isKeyUnknown;
    // Discards the response if another player has signed in meanwhile, as part of the estimate depends on the API key.
    if (key === user.alternativeFFScouterKey) this._storeResponse(ids, response.data);
    return true;
  }

  private _storeResponse(ids: number[], playerStats: FFScouterPlayerStats[]) {
    const cachedAt = clock.getEpochSeconds();
    runInAction(() => {
      for (const { playerId, lastUpdated, ...row } of playerStats) {
        if (playerId === null) continue;
        this._setEntry({ ...row, playerId, lastUpdatedByFfscouter: lastUpdated, cachedAt });
      }
      // Marks players whom the service doesn't know, so that they aren't requested again today.
      const knownPlayerIds = new Set(playerStats.map(({ playerId }) => playerId));
      for (const playerId of ids) {
        if (knownPlayerIds.has(playerId)) continue;
        this._setEntry({
          ...(this._entries.get(playerId)?.storedEstimate ?? StoredBattleStatsEstimate.createEmptyRecord()),
          playerId,
          cachedAt,
        });
      }
    });
  }

  private _setEntry(stored: StoredBattleStatsEstimate) {
    this._entries.set(stored.playerId, new FFScouterCacheEntry(stored));
  }

  private _resolveRequests(ids: number[]) {
    for (const id of ids) {
      this._pendingRequestsByPlayerId.get(id)?.resolve(this.hasFresh(id));
      this._pendingRequestsByPlayerId.delete(id);
    }
  }

  private async _save() {
    const surplusCount = this._entries.size - maxCacheEntries;
    if (surplusCount > 0) {
      const entriesByAge = [...this._entries.values()].sort(
        (one, other) => one.storedEstimate.cachedAt - other.storedEstimate.cachedAt,
      );
      runInAction(() => {
        for (const { storedEstimate } of entriesByAge.slice(0, surplusCount))
          this._entries.delete(storedEstimate.playerId);
      });
    }
    const entriesToStore = [...this._entries.values()].filter((entry) => entry.hasEstimate || entry.isFresh);
    await prefs.setFFScouterStatsCache(`[${entriesToStore.map(({ entryAsJson }) => entryAsJson).join()}]`);
  }

  private async _load() {
    const stored = await parseStoredListSavingUnreadable(
      "battle_scores_unreadable",
      await prefs.getFFScouterStatsCache(),
      StoredBattleStatsEstimate,
    );
    const entries = stored.map((one) => new FFScouterCacheEntry(one));
    runInAction(() => {
      for (const entry of entries) {
        if (entry.hasEstimate || entry.isFresh) this._entries.set(entry.storedEstimate.playerId, entry);
      }
    });
  }
}

const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms));
