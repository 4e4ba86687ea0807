import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import type { FactionModel, Member } from "../../models/faction/faction_model.ts";
import { countryCheck } from "../../services/places.ts";
import { pause } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError } from "../api/api_error.ts";
import type { PacedRefresh, RefreshOne, RefreshRun } from "../refresh/paced_refresh.ts";
import type { Scouted } from "./scouted.ts";
import { fully, known, membersOf, quickly } from "./war_members.ts";

/** The game needs a moment until its attacks hold the last one. */
const afterAttacksSeconds = 15;

/** What is brought up to date. */
interface Roster {
  readonly factions: readonly FactionModel[];
  readonly members: readonly Member[];
  readonly shown: readonly Scouted[];
  readonly refresh: PacedRefresh;
  readonly loaded: Promise<void>;
  memberOf(playerId: number): Member | undefined;
  changeMember(playerId: number, change: (member: Member) => Member): void;
  setFactionMembers(factionId: number, members: readonly Member[]): void;
  setPlayerLocation(place: string): void;
}

/** Brings the war roster up to date: each faction as a whole, or member by member with all that the game tells of them. */
export class WarUpdates {
  /** All, or those who were attacked, one by one. */
  running: RefreshRun | null = null;
  isQuickRunning = false;
  private readonly _war: Roster;

  constructor(war: Roster) {
    this._war = war;
    makeAutoObservable<WarUpdates, "_war">(this, { running: observableRef, _war: false }, { autoBind: true });
  }

  stop() {
    this.running?.stop();
  }

  /**
   * Where the members are and since when, in one call a faction. Who has joined comes in, who has left goes. The error:
   * the game didn't tell all, and what it didn't stays as it was.
   */
  async quick(): Promise<{ updated: number; error: ApiError | null }> {
    this._setQuick(true);
    try {
      await this._war.loaded;
      this.stop();
      const { factions } = this._war;
      const [attacks, own, ...answers] = await Promise.all([
        ApiCallsV1.getAttacks(),
        ApiCallsV1.getOwnProfileBasic(),
        ...factions.map(({ ID }) => ApiCallsV1.getFaction(String(ID))),
      ]);
      let error = own instanceof ApiError ? own : null;
      if (!(own instanceof ApiError))
        this._war.setPlayerLocation(countryCheck(own.status?.description ?? null, own.status?.state ?? null));
      let updated = 0;
      factions.forEach(({ ID }, place) => {
        const answer = answers[place]!;
        if (answer instanceof ApiError || answer.ID !== ID)
          error ??= answer instanceof ApiError ? answer : new ApiError();
        else updated += this._take(answer, attacks);
      });
      this.askForScores();
      return { updated, error };
    } finally {
      this._setQuick(false);
    }
  }

  /** All whom the player sees, in their order, with all that the game tells. One run at a time. */
  async full(): Promise<RefreshRun> {
    if (this.running) return this.running;
    await this.quick();
    return this._run(this._war.shown.map(({ member }) => member.memberId));
  }

  one(playerId: number): Promise<boolean> {
    this.askForScores([playerId]);
    return this._war.refresh.one(playerId, this._refresh());
  }

  async afterAttacks(playerIds: readonly number[]) {
    const ids = [...playerIds];
    await pause(afterAttacksSeconds);
    await this._war.loaded;
    await this._run(ids.filter((id) => this._war.memberOf(id)));
  }

  askForScores(playerIds = this._war.members.map(({ memberId }) => memberId)) {
    if (playerIds.length > 0 && find("SettingsProvider")?.preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores at war");
  }

  private async _run(playerIds: number[]): Promise<RefreshRun> {
    this.askForScores(playerIds);
    const run = this._war.refresh.all(playerIds, this._refresh());
    this._setRunning(run);
    await run.finished;
    if (this.running === run) this._setRunning(null);
    return run;
  }

  private _setRunning(run: RefreshRun | null) {
    this.running = run;
  }
  private _setQuick(isRunning: boolean) {
    this.isQuickRunning = isRunning;
  }

  private _take(faction: FactionModel, attacks: AttackModel | ApiError): number {
    let updated = 0;
    const members = membersOf(faction).map((fresh) => {
      const before = this._war.memberOf(fresh.memberId);
      if (!before) return known(attacks)(fresh);
      updated++;
      return quickly(before, fresh, attacks);
    });
    runInAction(() => this._war.setFactionMembers(faction.ID!, members));
    return updated;
  }

  /** Own fights and counts are asked for once for all of a run. */
  private _refresh(): RefreshOne {
    const own = Promise.all([ApiCallsV1.getAttacks(), ApiCallsV1.getOwnPersonalStats()]);
    return async (playerId) => {
      const [attacks, counts] = await own;
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      if (profile.playerId !== playerId) return new ApiError({ errorId: 101 });
      runInAction(() => this._war.changeMember(playerId, (member) => fully(member, profile, attacks, counts)));
      return null;
    };
  }
}
