import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import type { FactionModel, Member } from "../../models/faction/faction_model.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { countryCheck } from "../../services/places.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { pause } from "../../utils/pause.ts";
import { createPendingIds } from "../../utils/tab_value.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import {
  type PacedRefresh,
  type RefreshOptions,
  type RefreshPlayer,
  type RefreshRun,
  slowIntervalMs,
  tooManyRequestsErrorId,
} from "../refresh/paced_refresh.ts";
import type { Scouted } from "./scouted.ts";
import { fully, known, membersOf, quickly } from "./war_members.ts";

/** Wait before refreshing attacked members, because the game lists an attack only after a while. */
const afterAttacksSeconds = 15;
/** Ids of attacked members who are still to be refreshed. They survive a reload of the app. */
export const attackedMembers = createPendingIds("kuvo_attackedMembers");
/** Maximum time without a check for members who have joined or left. */
const longestUncheckedMs = 10 * 60_000;
const pace: RefreshOptions = { maxParallel: 6, intervalMs: 400, shouldRetryFailed: true };

/** The parts of `WarController` that updates need. */
interface Roster {
  readonly factions: readonly FactionModel[];
  readonly members: readonly Member[];
  readonly shown: readonly Scouted[];
  readonly refresh: PacedRefresh;
  readonly loaded: Promise<void>;
  memberOf(playerId: number): Member | undefined;
  isInRoster(factionId: number): boolean;
  changeMember(playerId: number, change: (member: Member) => Member): void;
  setFaction(fresh: FactionModel, members: readonly Member[]): void;
  setPlayerLocation(place: string): void;
}

/** Result of a quick update. With an error, some factions keep their old data. */
interface QuickUpdate {
  updated: number;
  error: ApiError | null;
}

/**
 * Updates the enemy factions of a war: quickly with one request for each faction, or fully with one request for each
 * member.
 */
export class WarUpdates {
  /** Why some factions are out of date, from the last update; null if none is. */
  problem: ApiError | null = null;
  /** The running updates that the user can see and stop, for all members or for attacked ones. */
  private _runs: readonly RefreshRun[] = [];
  private _quick: Promise<QuickUpdate> | null = null;
  private _full: Promise<RefreshRun> | null = null;
  /** The update of members who have just joined. Runs in the background. */
  private _newcomers: RefreshRun | null = null;
  private _own: Promise<[AttackModel | ApiError, OwnPersonalStatsModel | ApiError]> | null = null;
  /** Requests are numbered, so that a late response can't replace newer data. */
  private _questions = 0;
  private _firstValid = 0;
  /** Number of calls of `stop`. A full update notices by it that it was stopped during its preparation. */
  private _stops = 0;
  private readonly _lastTold = new Map<number, number>();
  private readonly _war: Roster;

  constructor(war: Roster) {
    this._war = war;
    type Unseen = "_newcomers" | "_own" | "_questions" | "_firstValid" | "_stops" | "_lastTold" | "_war";
    makeAutoObservable<WarUpdates, Unseen | "_runs" | "_quick" | "_full">(
      this,
      {
        problem: observableRef,
        _runs: observableRef,
        _quick: observableRef,
        _full: observableRef,
        _newcomers: false,
        _own: false,
        _questions: false,
        _firstValid: false,
        _stops: false,
        _lastTold: false,
        _war: false,
      },
      { autoBind: true },
    );
  }

  get running(): RefreshRun | null {
    return this._runs[0] ?? null;
  }
  get isQuickRunning() {
    return this._quick !== null;
  }

  stop() {
    this._stops++;
    for (const run of this._runs) run.stop();
  }

  /**
   * Updates the state of all members with one request for each faction. Adds new members and removes those who left.
   * Simultaneous calls share the same requests.
   */
  quick(): Promise<QuickUpdate> {
    if (!this._quick) this.stop();
    return this._read();
  }

  /** Does a quick update in the background: cards show no status, and details from full updates are kept. */
  follow(): Promise<QuickUpdate> {
    return this._read(true);
  }

  /**
   * Updates the visible members one by one with all their details, in the list's order. Simultaneous calls share one
   * run.
   */
  full(): Promise<RefreshRun> {
    this._full ??= this._updateFully().finally(() =>
      runInAction(() => {
        this._full = null;
      }),
    );
    return this._full;
  }

  one(playerId: number): Promise<boolean> {
    this.askForScores([playerId]);
    return this._war.refresh.refreshOne(playerId, this._refresh());
  }

  afterAttacks(playerIds: readonly string[]): Promise<void> {
    const ids = [...playerIds];
    return attackedMembers.until(ids, async () => {
      await pause(afterAttacksSeconds);
      await this._war.loaded;
      const members = ids.map(Number).filter((id) => this._war.memberOf(id));
      this.askForScores(members);
      await this._end(this._war.refresh.refreshAll(members, this._refresh(), pace));
    });
  }

  /** Finds members who have joined or left, at most every ten minutes unless `isForced`. */
  async check(isForced = false) {
    await this._war.loaded;
    if (this._war.factions.length === 0) {
      this._forgetProblem();
      return;
    }
    const isDue = isForced || clock.since(await prefs.getWarIntegrityCheckTime()) >= longestUncheckedMs;
    if (isDue && find("UserController")?.isApiKeyValid) await this._read(true);
  }

  askForScores(playerIds = this._war.members.map(({ memberId }) => memberId)) {
    if (playerIds.length > 0 && find("SettingsProvider")?.preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores at war");
  }

  private _read(isQuiet = false): Promise<QuickUpdate> {
    if (this._quick) return this._quick;
    const quick = this._readFactions(isQuiet).finally(() =>
      runInAction(() => {
        if (this._quick === quick) this._quick = null;
      }),
    );
    this._quick = quick;
    return quick;
  }

  private async _readFactions(isQuiet: boolean): Promise<QuickUpdate> {
    await this._war.loaded;
    const { factions } = this._war;
    const question = ++this._questions;
    const [attacks, own, ...answers] = await Promise.all([
      ApiCallsV1.getAttacks(),
      ApiCallsV1.getOwnProfileBasic(),
      ...factions.map(({ ID }) => ApiCallsV1.getFaction(String(ID))),
    ]);
    const updated: number[] = [];
    const newcomers: number[] = [];
    let error = own instanceof ApiError ? own : null;
    runInAction(() => {
      if (question <= this._firstValid) return;
      // Includes all factions, because a member may have moved from one enemy faction to another.
      const former = new Map(this._war.members.map((member) => [member.memberId, member]));
      if (!(own instanceof ApiError))
        this._war.setPlayerLocation(countryCheck(own.status?.description ?? null, own.status?.state ?? null));
      factions.forEach(({ ID, name }, place) => {
        // Skips a faction that the user has removed meanwhile, whose members would all count as new.
        if (!this._war.isInRoster(ID!)) return;
        const answer = answers[place]!;
        if (answer instanceof ApiError || answer.ID !== ID || answer.members.size === 0) {
          error ??= answer instanceof ApiError ? answer : unknownFaction(HtmlParser.fix(name ?? String(ID)));
          return;
        }
        const members = membersOf(answer).map((fresh) => {
          const { memberId } = fresh;
          const before = former.get(memberId);
          (before ? updated : newcomers).push(memberId);
          if (!before) return known(attacks)(fresh);
          return this._isNews(memberId, question) ? quickly(before, fresh, attacks, isQuiet) : before;
        });
        this._war.setFaction(answer, members);
      });
      this.problem = error;
      if (!isQuiet) this._war.refresh.markUpdated(updated);
    });
    if (!error) await prefs.setWarIntegrityCheckTime(clock.now());
    this.askForScores();
    if (newcomers.length > 0) this._newcomers = this._war.refresh.refreshAll(newcomers, this._refresh(), pace);
    return { updated: updated.length, error };
  }

  private async _updateFully(): Promise<RefreshRun> {
    this.stop();
    const stops = this._stops;
    const { updated, error } = await this._read();
    const ids = this._war.shown.map(({ member }) => member.memberId);
    const isInVain = error !== null && updated === 0 && error.errorId !== tooManyRequestsErrorId;
    const run = isInVain
      ? this._war.refresh.refreshAll(ids, async () => error)
      : this._war.refresh.refreshAll(ids, this._refresh(), pace);
    if (stops !== this._stops) run.stop();
    const stopLooking = when(
      () => run.isSlow || run.isPaused,
      () => tellOfSlowness(run),
    );
    await this._end(run);
    stopLooking();
    if (run.updatedCount > 0) this._forgetProblem();
    return run;
  }

  /** Shows a run to the user until it has finished. */
  private async _end(run: RefreshRun) {
    this._setRuns([...this._runs, run]);
    await run.finished;
    this._setRuns(this._runs.filter((one) => one !== run));
  }

  private _setRuns(runs: readonly RefreshRun[]) {
    this._runs = runs;
  }

  private _forgetProblem() {
    this.problem = null;
  }

  private _isNews(playerId: number, question: number): boolean {
    if (question <= Math.max(this._firstValid, this._lastTold.get(playerId) ?? 0)) return false;
    this._lastTold.set(playerId, question);
    return true;
  }

  /** Resets everything after the user has signed in or out, because fight results belong to each user. */
  begin() {
    this.stop();
    this._newcomers?.stop();
    this._quick = null;
    this._own = null;
    this._firstValid = this._questions;
    this.problem = null;
    this._war.setPlayerLocation("");
    unawaited(this.check, "war roster");
  }

  /**
   * Returns a function that refreshes one member. The user's own attacks and statistics are fetched once for all
   * members.
   */
  private _refresh(): RefreshPlayer {
    this._own ??= Promise.all([ApiCallsV1.getAttacks(), ApiCallsV1.getOwnPersonalStats()]).finally(() => {
      this._own = null;
    });
    const own = this._own;
    const asker = find("UserController")?.playerId;
    return async (playerId) => {
      const [attacks, counts] = await own;
      const question = ++this._questions;
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      if (profile.playerId !== playerId) return new ApiError({ errorId: 101 });
      // The comparison belongs to the user who started the request.
      if (asker !== find("UserController")?.playerId) return null;
      const isNews = this._isNews(playerId, question);
      this._war.changeMember(playerId, (member) => {
        const told = fully(member, profile, attacks, counts);
        // If a newer response about the faction has arrived, keeps the member's newer state and takes only the other
        // details.
        return isNews ? told : quickly(told, member, attacks, true);
      });
      return null;
    };
  }
}

/** Error for a faction that no longer exists. The user has to remove it from the list. */
const unknownFaction = (name: string) =>
  new ApiError({ zendraErrorDetails: `the game doesn't know the faction ${name} any more` });

function tellOfSlowness({ totalCount, doneCount, isSlow, isBlocked: isRefused }: RefreshRun) {
  const left = totalCount - doneCount;
  const inTurn = isSlow || isRefused ? Math.ceil((left * slowIntervalMs) / 1000) : 0;
  const seconds = Math.max(inTurn, the("ApiCallerController").getMinSecondsForBulkCalls(left));
  showToast({
    text: `Many targets to update. Throttling to avoid API limits. Remaining: ${left} targets (~${seconds}s).\n\nFailed updates will be retried automatically.`,
    color: toastColors.orange,
    seconds: 5,
  });
}
