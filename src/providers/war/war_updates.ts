import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import type { FactionModel, Member } from "../../models/faction/faction_model.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { countryCheck } from "../../services/places.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { idsOverReload } from "../../utils/over_reload.ts";
import { pause } from "../../utils/pause.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import {
  type Pace,
  type PacedRefresh,
  type RefreshOne,
  type RefreshRun,
  slowMs,
  tooManyRequests,
} from "../refresh/paced_refresh.ts";
import type { Scouted } from "./scouted.ts";
import { fully, known, membersOf, quickly } from "./war_members.ts";

/** The game needs a moment until its attacks hold the last one. */
const afterAttacksSeconds = 15;
/** Members who are to be read anew after a fight. */
export const attackedMembers = idsOverReload("kuvo_attackedMembers");
/** So long the roster may go without anybody looking who has joined or left. */
const longestUncheckedMs = 10 * 60_000;
const pace: Pace = { atOnce: 6, everyMs: 400, isThorough: true };

/** What is brought up to date. */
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

/** The error: the game didn't tell all, and what it didn't stays as it was. */
interface QuickUpdate {
  updated: number;
  error: ApiError | null;
}

/** Brings the war roster up to date: each faction as a whole, or member by member with all that the game tells of them. */
export class WarUpdates {
  /** Why not all of the roster is up to date, as of the last time that the game was asked. */
  problem: ApiError | null = null;
  /** Of all, or of those who were attacked; the player can stop them. */
  private _runs: readonly RefreshRun[] = [];
  private _quick: Promise<QuickUpdate> | null = null;
  private _full: Promise<RefreshRun> | null = null;
  /** Of who has just joined: nobody waits for it. */
  private _newcomers: RefreshRun | null = null;
  private _own: Promise<[AttackModel | ApiError, OwnPersonalStatsModel | ApiError]> | null = null;
  /** Questions are numbered: an answer that comes after that to a later one is old news. */
  private _questions = 0;
  private _firstValid = 0;
  /** How often the player, or whoever changes the roster, wanted an end. */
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
   * Where the members are and since when, in one call a faction. Who has joined comes in, who has left goes. Whoever asks
   * meanwhile waits for the same answers.
   */
  quick(): Promise<QuickUpdate> {
    if (!this._quick) this.stop();
    return this._read();
  }

  /** The same while the player just watches: no card tells of it, and what a full update brought stays. */
  follow(): Promise<QuickUpdate> {
    return this._read(true);
  }

  /** All whom the player sees, in their order, with all that the game tells. One run at a time. */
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
    return this._war.refresh.one(playerId, this._refresh());
  }

  afterAttacks(playerIds: readonly string[]): Promise<void> {
    const ids = [...playerIds];
    return attackedMembers.until(ids, async () => {
      await pause(afterAttacksSeconds);
      await this._war.loaded;
      const members = ids.map(Number).filter((id) => this._war.memberOf(id));
      this.askForScores(members);
      await this._end(this._war.refresh.all(members, this._refresh(), pace));
    });
  }

  /** Members come and go also while nobody looks at the roster. */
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
      // Somebody may have gone from one enemy to another.
      const former = new Map(this._war.members.map((member) => [member.memberId, member]));
      if (!(own instanceof ApiError))
        this._war.setPlayerLocation(countryCheck(own.status?.description ?? null, own.status?.state ?? null));
      factions.forEach(({ ID, name }, place) => {
        // The player has removed it meanwhile: all of its members would pass for newcomers.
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
      if (!isQuiet) this._war.refresh.touched(updated);
    });
    if (!error) await prefs.setWarIntegrityCheckTime(clock.now());
    this.askForScores();
    if (newcomers.length > 0) this._newcomers = this._war.refresh.all(newcomers, this._refresh(), pace);
    return { updated: updated.length, error };
  }

  private async _updateFully(): Promise<RefreshRun> {
    this.stop();
    const stops = this._stops;
    const { updated, error } = await this._read();
    const ids = this._war.shown.map(({ member }) => member.memberId);
    const isInVain = error !== null && updated === 0 && error.errorId !== tooManyRequests;
    const run = isInVain
      ? this._war.refresh.all(ids, async () => error)
      : this._war.refresh.all(ids, this._refresh(), pace);
    if (stops !== this._stops) run.stop();
    const stopLooking = when(
      () => run.isSlow || run.isHeldUp,
      () => tellOfSlowness(run),
    );
    await this._end(run);
    stopLooking();
    if (run.updated > 0) this._forgetProblem();
    return run;
  }

  /** The player sees it running. */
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

  /** Somebody has signed in or out. What a fight with a member was worth is each player's own. */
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

  /** Own fights and counts are asked for once for all of a run. */
  private _refresh(): RefreshOne {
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
      // How the player compares is each player's own.
      if (asker !== find("UserController")?.playerId) return null;
      const isNews = this._isNews(playerId, question);
      this._war.changeMember(playerId, (member) => {
        const told = fully(member, profile, attacks, counts);
        // Where they are may be known from a later look at their faction, but nothing else of the profile.
        return isNews ? told : quickly(told, member, attacks, true);
      });
      return null;
    };
  }
}

/** The player has to take it out of the roster. */
const unknownFaction = (name: string) =>
  new ApiError({ zendraErrorDetails: `the game doesn't know the faction ${name} any more` });

function tellOfSlowness({ total, done, isSlow, isRefused }: RefreshRun) {
  const left = total - done;
  const inTurn = isSlow || isRefused ? Math.ceil((left * slowMs) / 1000) : 0;
  const seconds = Math.max(inTurn, the("ApiCallerController").secondsFor(left));
  showToast({
    text: `Many targets to update. Throttling to avoid API limits. Remaining: ${left} targets (~${seconds}s).\n\nFailed updates will be retried automatically.`,
    color: toastColors.orange,
    seconds: 5,
  });
}
