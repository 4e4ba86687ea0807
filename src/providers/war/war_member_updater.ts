import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import type { FactionModel, Member } from "../../models/faction/faction_model.ts";
import { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { GameDataRequest } from "../../services/game_actions.ts";
import { countryCheck } from "../../services/player_location.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiCallsV2 } from "../api/api_calls_v2.ts";
import { ApiError, tooManyRequestsErrorId } from "../api/api_error.ts";
import {
  type PlayerRefresher,
  type RefreshPlayerFunction,
  type RefreshRun,
  type RefreshSpeedAndRetryOptions,
  slowIntervalMs,
} from "../refresh/player_refresher.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import type { MemberData } from "./member_data.ts";
import {
  completeNewMember,
  listMembersWithIds,
  updateMemberFromFaction,
  updateMemberFromProfile,
} from "./war_members.ts";

/** Wait before refreshing attacked members, because the game lists an attack only after a while. */
const attackRefreshDelaySeconds = 15;
/** Maximum age of the user's own data when an update uses it again. */
const maxUserDataAgeMs = 30_000;
/** Time after which the list of the factions' members counts as outdated. */
const membershipCheckIntervalMs = 10 * 60_000;
const bulkRefreshOptions: RefreshSpeedAndRetryOptions = { maxParallel: 6, intervalMs: 400, shouldRetryFailed: true };

/** Seconds per faction after which an action in the browser beside the roster causes an update of all factions. */
const secondsPerFactionBesideGame = 10;

type UserData = [AttackModel | ApiError, OwnProfileBasic | ApiError];

/** The parts of `WarController` that updates need. */
interface WarControllerForUpdates {
  readonly factions: readonly FactionModel[];
  readonly members: readonly Member[];
  readonly filteredMembers: readonly MemberData[];
  readonly playerRefresher: PlayerRefresher;
  readonly whenLoaded: Promise<void>;
  getMember(playerId: number): Member | undefined;
  isFactionAdded(factionId: number): boolean;
  changeMember(playerId: number, change: (member: Member) => Member): void;
  replaceFaction(newFaction: FactionModel, members: readonly Member[]): void;
  setUserLocation(location: string): void;
}

/** Result of a quick update. With an error, some factions keep their old data. */
interface QuickUpdateResult {
  /** Number of members with new data, not counting those who have just joined. */
  updatedCount: number;
  error: ApiError | null;
}

/**
 * Updates the enemy factions of a war: quickly with one request for each faction, or fully with one request for each
 * member.
 */
export class WarMemberUpdater {
  /**
   * Why the last quick update couldn't update all factions; null if it could, or if a full update has succeeded since.
   */
  lastQuickUpdateError: ApiError | null = null;
  /** The running updates that the user can see and stop, for all members or for attacked ones. */
  private _displayedRefreshRuns: readonly RefreshRun[] = [];
  private _runningQuickUpdate: Promise<QuickUpdateResult> | null = null;
  #lastQuickUpdateRequest = new GameDataRequest(0);
  /** The last requests for single factions after fights, by faction id. Emptied by an update of all factions. */
  readonly #lastRequestByFoughtFactionId = new Map<number | null, GameDataRequest>();
  private _runningFilteredMembersUpdate: Promise<RefreshRun> | null = null;
  /** Members whom the user has attacked and who haven't been refreshed since. */
  #attackedIds: ReadonlySet<number> = new Set();
  /** The last full update of members who had just joined. Runs in the background. */
  #newMembersRefreshRun: RefreshRun | null = null;
  #userDataRequestedAt = 0;
  #userDataResponse: Promise<UserData> | undefined;
  /** Number of `stopDisplayedRefreshRuns` calls, so that a full update notices a stop before its run existed. */
  #stopCount = 0;
  /** For each member, the request whose response was applied last. */
  readonly #appliedRequestByMemberId = new Map<number, GameDataRequest>();
  readonly #warController: WarControllerForUpdates;

  constructor(war: WarControllerForUpdates) {
    this.#warController = war;
    type PrivateFields = "_displayedRefreshRuns" | "_runningQuickUpdate" | "_runningFilteredMembersUpdate";
    makeAutoObservable<WarMemberUpdater, PrivateFields>(
      this,
      {
        lastQuickUpdateError: observableRef,
        _displayedRefreshRuns: observableRef,
        _runningQuickUpdate: observableRef,
        _runningFilteredMembersUpdate: observableRef,
      },
      { autoBind: true },
    );
  }

  get displayedRefreshRun(): RefreshRun | null {
    return this._displayedRefreshRuns[0] ?? null;
  }
  get isQuickUpdateRunning() {
    return this._runningQuickUpdate !== null;
  }

  stopDisplayedRefreshRuns() {
    this.#stopCount++;
    for (const run of this._displayedRefreshRuns) run.stop();
  }

  /**
   * Updates the state of all members with one request for each faction. Adds new members and removes those who left.
   * Simultaneous calls share the same requests.
   */
  updateAllQuickly(): Promise<QuickUpdateResult> {
    if (!this._runningQuickUpdate) this.stopDisplayedRefreshRuns();
    this.#userDataResponse = undefined;
    return this._startOrJoinQuickUpdate();
  }

  /**
   * Does a quick update in the background if the last one is older than `maxAgeSeconds` or from before the user's last
   * action in the game. Cards show no status then, and recent details from full updates are kept. Does nothing while a
   * full update waits for the game's request limit.
   */
  async updateSilentlyIfOlderThan(maxAgeSeconds: number) {
    if (this.displayedRefreshRun?.isPausedByRequestLimit) return;
    const { length: factionCount } = this.#warController.factions;
    const isBesideGame = find("WebViewProvider")?.isBrowserOnScreen === true;
    // Updates many factions less often, as each costs a request.
    const minAgeAfterActionSeconds = factionCount * (isBesideGame ? secondsPerFactionBesideGame : 1);
    if (this.#lastQuickUpdateRequest.isDueAgain(maxAgeSeconds, minAgeAfterActionSeconds))
      await this._startOrJoinQuickUpdate(true);
    else if (isBesideGame) await this._updateFactionsAfterFights();
  }

  /**
   * Updates the factions of the members whom the user may have beaten. These members would otherwise stay on the list
   * beside the game until the next update of all factions.
   */
  private async _updateFactionsAfterFights() {
    const { factions } = this.#warController;
    const foughtFactions = factions.filter(({ ID, members }) => {
      const lastRequest = this.#lastRequestByFoughtFactionId.get(ID) ?? this.#lastQuickUpdateRequest;
      return lastRequest.possiblyBeatenPlayerIds.some((id) => members.has(String(id)));
    });
    if (foughtFactions.length === 0) return;
    if (foughtFactions.length === factions.length) await this._startOrJoinQuickUpdate(true);
    else {
      const request = new GameDataRequest();
      for (const { ID } of foughtFactions) this.#lastRequestByFoughtFactionId.set(ID, request);
      await this._runQuickUpdate(request, true, foughtFactions);
    }
  }

  /**
   * Updates the visible members one by one with all their details, in the list's order. Simultaneous calls share one
   * run.
   */
  updateFilteredMembersFully(): Promise<RefreshRun> {
    this._runningFilteredMembersUpdate ??= this._fullyUpdateFilteredMembers().finally(() =>
      runInAction(() => {
        this._runningFilteredMembersUpdate = null;
      }),
    );
    return this._runningFilteredMembersUpdate;
  }

  updateMember(playerId: number): Promise<boolean> {
    this.fetchBattleScoresIfPreferred([playerId]);
    return this.#warController.playerRefresher.refreshOne(playerId, this._createMemberRefreshFunction());
  }

  /**
   * Updates a member's state from a profile that was requested for another purpose, such as their attack page: somebody
   * else may have beaten them since the last update. Does nothing if the player is no member.
   */
  updateStateFromProfile(profile: OtherProfileKuvo, request: GameDataRequest) {
    const member = this.#warController.getMember(profile.playerId);
    if (!member || !this._recordRequestIfNewest(member.memberId, request)) return;
    const status = { ...OtherProfileKuvo.getStatus(profile), details: member.status.details };
    this.#warController.changeMember(member.memberId, () =>
      updateMemberFromFaction(member, { ...member, status }, null, true),
    );
  }

  /** Refreshes attacked members with all their details, once the user has attacked nobody else for some seconds. */
  async updateAfterAttacks(playerIds: readonly string[]) {
    const ids = new Set([...this.#attackedIds, ...playerIds.map(Number)]);
    this.#attackedIds = ids;
    await pauseForSeconds(attackRefreshDelaySeconds);
    if (ids !== this.#attackedIds) return;
    this.#attackedIds = new Set();
    // The last response may be from before the game has listed the attacks.
    this.#userDataResponse = undefined;
    await this.#warController.whenLoaded;
    const members = [...ids].filter((id) => this.#warController.getMember(id));
    this.fetchBattleScoresIfPreferred(members);
    await this._showRunUntilFinished(
      this.#warController.playerRefresher.refreshAll(members, this._createMemberRefreshFunction(), bulkRefreshOptions),
    );
  }

  /**
   * Finds members who have joined or left, by a quick update in the background. Does nothing if the last one is more
   * recent than `intervalMs`.
   */
  async updateMembershipIfDue(intervalMs = membershipCheckIntervalMs) {
    await this.#warController.whenLoaded;
    if (this.#warController.factions.length === 0) {
      this._clearQuickUpdateError();
      return;
    }
    const isDue = clock.getMsSince(await prefs.getWarIntegrityCheckTime()) >= intervalMs;
    if (isDue && find("UserController")?.isApiKeyValid) await this._startOrJoinQuickUpdate(true);
  }

  /**
   * Fetches missing and outdated battle scores in the background, if the user prefers them to the app's own estimates
   * of battle stats.
   */
  fetchBattleScoresIfPreferred(playerIds = this.#warController.members.map(({ memberId }) => memberId)) {
    if (playerIds.length > 0 && find("SettingsProvider")?.preferFFScouterOverEstimated)
      unawaited(async () => find("FFScouterCacheController")?.ensureFresh(playerIds), "battle scores at war");
  }

  private _startOrJoinQuickUpdate(isInBackground = false): Promise<QuickUpdateResult> {
    // Doesn't join an update from before the user's last action, which may still show a beaten member as okay.
    if (this._runningQuickUpdate && !this.#lastQuickUpdateRequest.isOutdated) return this._runningQuickUpdate;
    const request = new GameDataRequest();
    this.#lastQuickUpdateRequest = request;
    this.#lastRequestByFoughtFactionId.clear();
    const quickUpdate = this._runQuickUpdate(request, isInBackground).finally(() =>
      runInAction(() => {
        if (this._runningQuickUpdate === quickUpdate) this._runningQuickUpdate = null;
      }),
    );
    this._runningQuickUpdate = quickUpdate;
    return quickUpdate;
  }

  /** Updates all factions, or only `foughtFactions`. */
  private async _runQuickUpdate(
    request: GameDataRequest,
    isInBackground: boolean,
    foughtFactions?: readonly FactionModel[],
  ): Promise<QuickUpdateResult> {
    const isSamePlayer = createSamePlayerCheck();
    await this.#warController.whenLoaded;
    const factions = foughtFactions ?? this.#warController.factions;
    const [[attacks, ownProfile], ...factionResponses] = await Promise.all([
      this._getUserData(),
      ...factions.map(({ ID }) => ApiCallsV1.getFaction(String(ID))),
    ]);
    const updatedIds: number[] = [];
    const newMemberIds: number[] = [];
    // Ignores a refusal as one request too many: `_getUserData` returns it again for a while, although the game may
    // respond by now.
    let error = ownProfile instanceof ApiError && ownProfile.errorId !== tooManyRequestsErrorId ? ownProfile : null;
    runInAction(() => {
      if (!isSamePlayer()) return;
      // Includes all factions, because a member may have moved from one enemy faction to another.
      const oldMembers = new Map(this.#warController.members.map((member) => [member.memberId, member]));
      if (!(ownProfile instanceof ApiError)) {
        the("UserController").updateProfile(ownProfile);
        this.#warController.setUserLocation(
          countryCheck(ownProfile.status?.description ?? null, ownProfile.status?.state ?? null),
        );
      }
      factions.forEach(({ ID, name }, index) => {
        // Skips a faction that the user has removed meanwhile, whose members would all count as new.
        if (!this.#warController.isFactionAdded(ID!)) return;
        const response = factionResponses[index]!;
        if (response instanceof ApiError || response.ID !== ID || response.members.size === 0) {
          error ??=
            response instanceof ApiError ? response : createUnknownFactionError(HtmlParser.fix(name ?? String(ID)));
          return;
        }
        const members = listMembersWithIds(response).map((newMember) => {
          const { memberId } = newMember;
          const oldMember = oldMembers.get(memberId);
          (oldMember ? updatedIds : newMemberIds).push(memberId);
          if (!oldMember) return completeNewMember(newMember, attacks);
          return this._recordRequestIfNewest(memberId, request)
            ? updateMemberFromFaction(oldMember, newMember, attacks, isInBackground)
            : oldMember;
        });
        this.#warController.replaceFaction(response, members);
      });
      if (error || !foughtFactions) this.lastQuickUpdateError = error;
      if (!isInBackground) this.#warController.playerRefresher.showPlayersAsUpdatedBriefly(updatedIds);
    });
    if (!error && !foughtFactions) await prefs.setWarIntegrityCheckTime(clock.now());
    this.fetchBattleScoresIfPreferred();
    if (newMemberIds.length > 0)
      this.#newMembersRefreshRun = this.#warController.playerRefresher.refreshAll(
        newMemberIds,
        this._createMemberRefreshFunction(),
        bulkRefreshOptions,
      );
    return { updatedCount: updatedIds.length, error };
  }

  private async _fullyUpdateFilteredMembers(): Promise<RefreshRun> {
    this.stopDisplayedRefreshRuns();
    const oldStopCount = this.#stopCount;
    // In the background, because the full update may not reach all members, and the others keep their details.
    const { updatedCount, error } = await this._startOrJoinQuickUpdate(true);
    const ids = this.#warController.filteredMembers.map(({ member }) => member.memberId);
    const hasFailedForAll = error !== null && updatedCount === 0 && error.errorId !== tooManyRequestsErrorId;
    const run = hasFailedForAll
      ? this.#warController.playerRefresher.refreshAll(ids, async () => error)
      : this.#warController.playerRefresher.refreshAll(ids, this._createMemberRefreshFunction(), bulkRefreshOptions);
    if (oldStopCount !== this.#stopCount) run.stop();
    const stopWatching = when(
      () => run.isSlowedDownAfterFailure || run.isHoldingBackRequests,
      () => showThrottlingToast(run),
    );
    await this._showRunUntilFinished(run);
    stopWatching();
    if (run.updatedCount > 0) this._clearQuickUpdateError();
    return run;
  }

  /** Shows a run to the user until it has finished. */
  private async _showRunUntilFinished(run: RefreshRun) {
    this._setDisplayedRefreshRuns([...this._displayedRefreshRuns, run]);
    await run.whenFinished;
    this._setDisplayedRefreshRuns(this._displayedRefreshRuns.filter((one) => one !== run));
  }

  private _setDisplayedRefreshRuns(runs: readonly RefreshRun[]) {
    this._displayedRefreshRuns = runs;
  }

  private _clearQuickUpdateError() {
    this.lastQuickUpdateError = null;
  }

  /** Returns whether the request for a member's data is newer than the last one recorded here, and records it if so. */
  private _recordRequestIfNewest(playerId: number, request: GameDataRequest): boolean {
    const lastRequest = this.#appliedRequestByMemberId.get(playerId);
    if (lastRequest && !request.isNewerThan(lastRequest)) return false;
    this.#appliedRequestByMemberId.set(playerId, request);
    return true;
  }

  /**
   * Stops all updates and discards their responses after another user has signed in, because the responses contain the
   * former user's fight results. Then does a quick update if one is due.
   */
  restartAfterUserChange() {
    this.stopDisplayedRefreshRuns();
    this.#newMembersRefreshRun?.stop();
    this._runningQuickUpdate = null;
    this.#lastQuickUpdateRequest = new GameDataRequest(0);
    this.#userDataResponse = undefined;
    this.lastQuickUpdateError = null;
    this.#warController.setUserLocation("");
    unawaited(this.updateMembershipIfDue, "war roster");
  }

  /** Fetches the user's own data, or returns a recent response, as each fight beside the roster starts an update. */
  private _getUserData(): Promise<UserData> {
    if (!this.#userDataResponse || clock.getMsSince(this.#userDataRequestedAt) >= maxUserDataAgeMs) {
      this.#userDataRequestedAt = clock.now();
      this.#userDataResponse = Promise.all([ApiCallsV1.getAttacks(), ApiCallsV1.getOwnProfileBasic()]).then(
        (userData) => {
          // Drops a failed response, so that the next update tries again. But if the game refuses requests as too many,
          // further ones would make that worse.
          const [, ownProfile] = userData;
          if (ownProfile instanceof ApiError && ownProfile.errorId !== tooManyRequestsErrorId)
            this.#userDataResponse = undefined;
          return userData;
        },
      );
    }
    return this.#userDataResponse;
  }

  /** Returns a function that refreshes one member. */
  private _createMemberRefreshFunction(): RefreshPlayerFunction {
    const userDataResponse = this._getUserData();
    const ownStatsResponse = the("ProfileCache").getOwnPersonalStats();
    const isSamePlayer = createSamePlayerCheck();
    return async (playerId) => {
      const [attacks] = await userDataResponse;
      const ownStats = await ownStatsResponse;
      const request = new GameDataRequest();
      const profile = await ApiCallsV2.getOtherUserProfile_v2({ id: String(playerId) });
      if (profile instanceof ApiError) return profile;
      if (profile.playerId !== playerId) return new ApiError({ errorId: 101 });
      // Discards the response if the user has changed, because the comparison belongs to the former user.
      if (!isSamePlayer()) return null;
      const isNewest = this._recordRequestIfNewest(playerId, request);
      this.#warController.changeMember(playerId, (member) => {
        const updatedMember = updateMemberFromProfile(member, profile, attacks, ownStats);
        // If a newer response about the faction has arrived, keeps the member's newer state and takes only the other
        // details.
        return isNewest ? updatedMember : updateMemberFromFaction(updatedMember, member, attacks, true);
      });
      return null;
    };
  }
}

/** Creates the error for a faction that no longer exists. The user has to remove it from the list. */
const createUnknownFactionError = (name: string) =>
  new ApiError({ zendraErrorDetails: `the game doesn't know the faction ${name} any more` });

function showThrottlingToast({
  totalCount,
  processedCount,
  isSlowedDownAfterFailure,
  isPausedByRequestLimit,
}: RefreshRun) {
  const remainingCount = totalCount - processedCount;
  const secondsAtSlowRate =
    isSlowedDownAfterFailure || isPausedByRequestLimit ? Math.ceil((remainingCount * slowIntervalMs) / 1000) : 0;
  const seconds = Math.max(secondsAtSlowRate, the("ApiCallerController").getMinSecondsForBulkCalls(remainingCount));
  showToast({
    text: `Many targets to update. Throttling to avoid API limits. Remaining: ${remainingCount} targets (~${seconds}s).\n\nFailed updates will be retried automatically.`,
    color: toastPalette.orange,
    seconds: 5,
  });
}
