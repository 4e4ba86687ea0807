import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { Fights } from "../../models/chaining/fights.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import { type Pace, PacedRefresh, type RefreshOne, type RefreshRun } from "../refresh/paced_refresh.ts";
import { type PublicFigures, publicFiguresOf } from "../strength/training.ts";
import { judgeFights } from "../targets/fights.ts";
import { type OpenRetal, openRetals } from "./open_retals.ts";

/** What the game tells of somebody beyond their attack. */
interface Told {
  /** In milliseconds. */
  at: number;
  profile: OtherProfileKuvo;
  figures: PublicFigures;
  /** Null: the player's own fights aren't known. */
  fights: Fights | null;
}

export interface Retal extends OpenRetal {
  /** Null: it hasn't yet. */
  told: Told | null;
}

const readingSeconds = 20;
/** Whoever comes back to the list so soon sees it as it was. */
const freshSeconds = 5;
const pace: Pace = { atOnce: 4 };

/** Who has just attacked the player's faction and can be hit back. */
export class RetalsController {
  /** As of the last reading, the latest attack first. */
  retals: readonly Retal[] = [];
  /** The game has told at least once. */
  isLoaded = false;
  /** Why it didn't the last time. */
  error: ApiError | null = null;
  /** In milliseconds; 0: not yet. */
  private _readAt = 0;
  private _updating: Promise<boolean> | null = null;
  private _profiles = new PacedRefresh();
  private _asking: RefreshRun | null = null;

  constructor() {
    makeAutoObservable<this, "_updating" | "_profiles" | "_asking">(
      this,
      { retals: observableRef, error: observableRef, _updating: observableRef, _profiles: false, _asking: false },
      { autoBind: true },
    );
    // Another key may have other rights, and another player another faction.
    reaction(() => [the("UserController").apiKey, the("UserController").factionId].join(), this._forget);
  }

  get isUpdating() {
    return this._updating !== null;
  }
  get isRefused() {
    return this.error?.isRefusal === true;
  }
  /** Until the next reading by itself. */
  secondsLeft(now: number): number {
    return Math.max(0, Math.ceil(readingSeconds - (now - this._readAt) / 1000));
  }
  /** Whose time hasn't run out. */
  openAt(now: number): readonly Retal[] {
    return this.retals.filter(({ expiry }) => expiry > Math.floor(now / 1000));
  }

  /** Keeps the list fresh until the returned function is called. */
  follow(): () => void {
    if (!this._isYoungerThan(freshSeconds)) unawaited(this.update(), "retaliation");
    const stop = ticker.every(1, this._look);
    return () => {
      stop();
      this._asking?.stop();
    };
  }
  private _look() {
    if (!this.isRefused && !this._isYoungerThan(readingSeconds)) unawaited(this.update(), "retaliation");
  }
  private _isYoungerThan(seconds: number) {
    return Math.abs(clock.now() - this._readAt) < seconds * 1000;
  }

  /** Asks the game; whoever asks meanwhile waits for the same answer. False: it didn't tell, and what is there stays. */
  update(): Promise<boolean> {
    this._updating ??= this._update().finally(() =>
      runInAction(() => {
        this._updating = null;
      }),
    );
    return this._updating;
  }

  private async _update(): Promise<boolean> {
    const { apiKey, factionId } = the("UserController");
    const answer = await ApiCallsV1.getFactionAttacks();
    // Another player has signed in meanwhile.
    if (apiKey !== the("UserController").apiKey || factionId !== the("UserController").factionId) return this._update();
    runInAction(() => {
      this._readAt = clock.now();
      this.error = answer instanceof ApiError ? answer : null;
      if (answer instanceof ApiError) return;
      this.isLoaded = true;
      const told = new Map(this.retals.map((retal) => [retal.playerId, retal.told]));
      const open = openRetals(answer, factionId, clock.seconds());
      this.retals = open.map((retal) => ({ ...retal, told: told.get(retal.playerId) ?? null }));
    });
    // In a war there may be more of them than the game answers for until the next reading.
    const byAge = this.retals.toSorted((one, other) => (one.told?.at ?? 0) - (other.told?.at ?? 0));
    this._askAbout(byAge.map(({ playerId }) => playerId));
    return this.error === null;
  }

  /** The list doesn't wait for it. */
  private _askAbout(playerIds: number[]) {
    if (this.error || playerIds.length === 0) return;
    if (the("SettingsProvider").preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores for retaliation");
    const own = Promise.all([ApiCallsV1.getAttacks(), ApiCallsV1.getOwnPersonalStats()]);
    const profiles = this._profiles;
    const ask: RefreshOne = async (playerId) => {
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      const [attacks, counts] = await own;
      // How they compare is each player's own.
      if (profiles !== this._profiles) return null;
      this._tell(playerId, {
        at: clock.now(),
        profile,
        figures: publicFiguresOf(profile, counts instanceof ApiError ? null : counts),
        fights: attacks instanceof ApiError ? null : judgeFights(attacks, profile),
      });
      return null;
    };
    this._asking?.stop();
    this._asking = profiles.all(playerIds, ask, pace);
  }

  private _tell(playerId: number, told: Told) {
    this.retals = this.retals.map((retal) => (retal.playerId === playerId ? { ...retal, told } : retal));
  }

  private _forget() {
    this.retals = [];
    this.isLoaded = false;
    this.error = null;
    this._readAt = 0;
    this._asking?.stop();
    this._profiles = new PacedRefresh();
  }
}
