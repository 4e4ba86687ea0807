import { makeAutoObservable, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { defaultRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import { TargetModel, targetModelFromJson } from "../../models/chaining/target_model.ts";
import { createCachedSerializer } from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { getFFScouterKeyRevisionIfUsable } from "../ffscouter/ffscouter_access.ts";
import {
  type AddPlayerOptions,
  type AddPlayerResult,
  type ImportedPlayer,
  type PlayerFetcher,
  StoredPlayerList,
} from "../kept_players/stored_player_list.ts";
import { noColorCode } from "../notes/player_note.ts";
import type { RefreshRun } from "../refresh/player_refresher.ts";
import { getHospitalEndSeconds, isHospitalSort } from "../sort_players.ts";
import { getExpectedRespectAndLatestResult, parseBountyAmountFromIcon } from "./fights.ts";
import { passesTargetRangeFilters } from "./target_filters.ts";
import { TargetListSettings } from "./target_list_settings.ts";
import { sortTargets, type TargetSortContext, type TargetSortType } from "./target_order.ts";

export type AttacksOrError = AttackModel | ApiError;

/** If more attacked targets than this have to be refreshed, only one request is sent per second. */
const maxAttackedTargetsWithoutPacing = 40;
/** Wait before refreshing attacked targets, because the game lists an attack only after a while. */
const attackRefreshDelaySeconds = 15;

/** The user's list of players to attack, with the results of their fights. */
export class TargetsProvider {
  readonly listSettings = new TargetListSettings();
  /** The targets in the order that the user has chosen. */
  readonly targetList = new StoredPlayerList<TargetModel>({
    name: "targets",
    alreadyAddedError: "Target already exists!",
    getId: ({ playerId }) => playerId,
    parseRecord: targetModelFromJson,
    writeRecord: createCachedSerializer(TargetModel),
    loadRecordTexts: prefs.getTargetsList,
    saveRecordTexts: prefs.setTargetsList,
    createPlayerFetcher: (playerIds) => {
      this.fetchBattleScoresIfPreferred(playerIds);
      const attacks = this.getAttacks();
      return (playerId) => fetchTargetAndGetRecordFactory(playerId, attacks);
    },
    maxPlayersWithoutPacing: 75,
    prepareLoadedPlayers: (targets) => this._sortLoadedTargetsIfOrderChosen(targets),
    sortPlayersByFixedOrder: (targets) => this._sortTargets(targets),
  });
  readonly playerRefresher = this.targetList.playerRefresher;
  readonly whenLoaded = this.targetList.whenLoaded;

  constructor() {
    makeAutoObservable(
      this,
      { listSettings: false, targetList: false, playerRefresher: false, whenLoaded: false },
      { autoBind: true },
    );
    // Fetches missing battle scores when the user starts to prefer them or FFScouter becomes available.
    reaction(
      () => find("SettingsProvider")?.preferFFScouterOverEstimated && getFFScouterKeyRevisionIfUsable(),
      () => this.fetchBattleScoresIfPreferred(),
    );
  }

  get targets(): readonly TargetModel[] {
    return this.targetList.players;
  }

  findTarget(playerId: number): TargetModel | undefined {
    return this.targetList.getPlayer(playerId);
  }

  /**
   * Returns the fair fight bonus of the user's last attack on the target. Without an attack, returns FFScouter's
   * estimate if the user prefers that. -1 if unknown.
   */
  getEffectiveFairFight(target: TargetModel): number {
    if (target.fairFight !== -1 || !find("SettingsProvider")?.preferFFScouterOverEstimated) return target.fairFight;
    return find("FFScouterCacheController")?.get(target.playerId ?? 0)?.fairFight ?? -1;
  }

  /** Returns the targets that pass the user's filters and search. */
  getFilteredTargets(nowSeconds: number): readonly TargetModel[] {
    const { filters, colorFilterOut, filterText } = this.listSettings;
    const text = filterText.trim().toUpperCase();
    return this.targets.filter(
      (target) =>
        (target.name ?? "").toUpperCase().includes(text) &&
        (colorFilterOut.length === 0 || !colorFilterOut.includes(getNote(target)?.color ?? noColorCode)) &&
        passesTargetRangeFilters(target, filters, this.getEffectiveFairFight(target), nowSeconds),
    );
  }

  /** Fetches the user's recent attacks from the game. */
  getAttacks(): Promise<AttacksOrError> {
    return ApiCallsV1.getAttacks();
  }

  async addTarget(attacks: AttacksOrError, targetId: string, options?: AddPlayerOptions): Promise<AddPlayerResult> {
    const added = await this.targetList.addPlayer(targetId, createTargetFetcher(attacks), options);
    if (added.success) this.fetchBattleScoresIfPreferred([Number(targetId)]);
    return added;
  }

  /** Adds players from a backup. Targets that are already in the list are refreshed. */
  async importTargets(
    importedPlayers: readonly ImportedPlayer[],
    replacesWholeList = false,
  ): Promise<RefreshRun | ApiError> {
    const startFetching = async () => {
      const attacks = await this.getAttacks();
      return attacks instanceof ApiError ? attacks : createTargetFetcher(attacks);
    };
    const refreshRun = await this.targetList.importOrJoinRunningImport(importedPlayers, startFetching, {
      replacesWholeList,
    });
    if (!(refreshRun instanceof ApiError)) this.fetchBattleScoresIfPreferred(importedPlayers.map(({ id }) => id));
    return refreshRun;
  }

  /** Adds a target again after the user has deleted it. */
  restoreTarget(target: TargetModel): Promise<void> {
    return this.targetList.restorePlayer(target);
  }

  deleteTargetById(targetId: string): Promise<void> {
    return this.targetList.removePlayer(Number(targetId));
  }

  /** Stops the running refresh of targets and the running import. */
  stopRefreshAndImport() {
    this.targetList.stopRefreshAndImport();
  }

  /** Removes the fight results, because they belong to the former user. The targets stay. */
  clearFightResults(): Promise<void> {
    return this.targetList.changeList((targets) => targets.map(removeFightResults));
  }

  wipeAllTargets(): Promise<void> {
    return this.targetList.wipeList();
  }

  async sortTargets(sort: TargetSortType) {
    await this.whenLoaded;
    this.listSettings.setCurrentSort(sort);
    await this.targetList.sortListIfKeptSorted();
  }

  updateTarget(playerId: number): Promise<boolean> {
    return this.targetList.refreshPlayer(playerId);
  }

  updateAllTargets(): Promise<RefreshRun> {
    return this.targetList.refreshAllPlayers();
  }

  /**
   * Refreshes the attacked targets after a series of attacks in the browser. The caller may clear its array of ids
   * right after the call.
   */
  async updateTargetsAfterAttacks(targetIds: readonly string[]) {
    const attackedIds = new Set(targetIds.map(Number));
    await pauseForSeconds(attackRefreshDelaySeconds);
    await this.whenLoaded;
    const ids = this.targets.flatMap(({ playerId }) => (playerId && attackedIds.has(playerId) ? [playerId] : []));
    if (ids.length > 0) await this.targetList.refreshPlayers(ids, maxAttackedTargetsWithoutPacing).whenFinished;
  }

  /**
   * Adds the targets of an online backup, or replaces the list with them. Throws if there are some but none can be read.
   * `isFromOtherPlayer` means that the backup is another player's, so its fight results are removed.
   */
  async restoreTargetsFromServerSave(texts: readonly string[], wipe: boolean, isFromOtherPlayer = false) {
    const parsedTargets = await this.targetList.parsePlayersSavingUnreadable(texts, "targets_backup_unreadable");
    const restoredTargets = isFromOtherPlayer ? parsedTargets.map(removeFightResults) : parsedTargets;
    if (restoredTargets.length === 0 && texts.length > 0) throw new Error("None of the targets can be read");
    await this.whenLoaded;
    const addedTargets = wipe ? restoredTargets : restoredTargets.filter(({ playerId }) => !this.findTarget(playerId!));
    await this.targetList.changeList((targets) => (wipe ? addedTargets : [...targets, ...addedTargets]));
    await the("PlayerNotesController").addMissingNotes(
      addedTargets.map(({ playerId, name, ...target }) => ({
        playerId: String(playerId),
        // Backups of older versions have the note only in the fields that are now unused.
        note: target.noteBackup ?? target.personalNote,
        color: target.colorBackup ?? target.personalNoteColor,
        playerName: name ?? "",
      })),
    );
    if (this.listSettings.currentSort) await this.targetList.sortListIfKeptSorted();
  }

  /** Replaces the list by the result of `mergeTargets`, and sorts it. Used to merge the game's own target list. */
  async changeAndSortTargets(mergeTargets: (targets: readonly TargetModel[]) => TargetModel[]) {
    await this.targetList.changeList((targets) => this._sortTargets(mergeTargets(targets)));
    this.fetchBattleScoresIfPreferred();
  }

  private _sortTargets(targets: readonly TargetModel[]): TargetModel[] {
    const { currentSort, hospitalOkayAtTop: okayAtTop, secondarySortForOkay: okayOrder } = this.listSettings;
    if (!currentSort) this.listSettings.setCurrentSort("nameAsc");
    const context: TargetSortContext = {
      getNote,
      getFairFight: this.getEffectiveFairFight,
      showsOkayFirstInHospitalSort: okayAtTop,
      sortOrderAmongOkayPlayers: okayOrder,
    };
    return sortTargets(targets, currentSort ?? "nameAsc", context);
  }

  /** Returns the loaded targets in their stored order, or sorted if the user has chosen an order. */
  private async _sortLoadedTargetsIfOrderChosen(targets: readonly TargetModel[]): Promise<readonly TargetModel[]> {
    await this.listSettings.whenLoaded;
    if (this._isSortedByFairFight) await find("FFScouterCacheController")?.whenLazilyLoaded;
    this.fetchBattleScoresIfPreferred(targets.map(({ playerId }) => playerId!));
    return this.listSettings.currentSort ? this._sortTargets(targets) : targets;
  }

  /** Fetches missing and old battle scores if the user prefers them. Sorts the list again if that affects its order. */
  fetchBattleScoresIfPreferred(playerIds: readonly number[] = this.targets.map(({ playerId }) => playerId!)) {
    if (!find("SettingsProvider")?.preferFFScouterOverEstimated) return;
    unawaited(async () => {
      const newScoreCount = await find("FFScouterCacheController")?.ensureFresh([...playerIds]);
      if (newScoreCount && this._isSortedByFairFight) await this.targetList.sortListIfKeptSorted();
    }, "battle scores of targets");
  }
  /**
   * Whether the list is sorted by fair fight. Targets whom the user hasn't fought are then sorted by battle scores,
   * which may arrive later than the list.
   */
  private get _isSortedByFairFight(): boolean {
    const { currentSort, secondarySortForOkay } = this.listSettings;
    const sort = currentSort && isHospitalSort(currentSort) ? secondarySortForOkay : currentSort;
    return sort === "ffAsc" || sort === "ffDes";
  }
}

const removeFightResults = (target: TargetModel): TargetModel => ({ ...target, ...defaultRespectAndLatestResult });

const getNote = ({ playerId }: TargetModel) => find("PlayerNotesController")?.getNoteForPlayer(String(playerId));

/**
 * Fetches a player from the game. Resolves to a function that adds the app's own data from the old target, or to an
 * error. `attacksRequest` loads the user's own attacks, once for many players.
 */
async function fetchTargetAndGetRecordFactory(
  playerId: number,
  attacksRequest: AttacksOrError | Promise<AttacksOrError>,
) {
  const [profile, attacks] = await Promise.all([ApiCallsV1.getTarget(String(playerId)), attacksRequest]);
  return profile instanceof ApiError
    ? profile
    : (oldTarget?: TargetModel) => addLocalTargetData(profile, attacks, oldTarget);
}

/** Returns a function that fetches new targets. It fails if the user's attacks couldn't be fetched. */
const createTargetFetcher =
  (attacks: AttacksOrError): PlayerFetcher<TargetModel> =>
  async (playerId) =>
    attacks instanceof ApiError ? attacks : fetchTargetAndGetRecordFactory(playerId, attacks);

/** Adds the app's own data to a fetched profile. Without the user's attacks, the earlier fight results stay. */
function addLocalTargetData(profile: TargetModel, attacks: AttacksOrError, oldTarget?: TargetModel): TargetModel {
  const keptFields = oldTarget && {
    respectGain: oldTarget.respectGain,
    fairFight: oldTarget.fairFight,
    userWonOrDefended: oldTarget.userWonOrDefended,
    personalNote: oldTarget.personalNote,
    personalNoteColor: oldTarget.personalNoteColor,
    noteBackup: oldTarget.noteBackup,
    colorBackup: oldTarget.colorBackup,
    timeAdded: oldTarget.timeAdded,
  };
  return {
    ...profile,
    timeAdded: clock.now(),
    ...keptFields,
    ...(attacks instanceof ApiError ? {} : getExpectedRespectAndLatestResult(attacks, profile, oldTarget)),
    hasFaction: (profile.faction?.factionId ?? 0) !== 0,
    hospitalSort: getHospitalEndSeconds(profile.status),
    lastUpdated: clock.date(),
    bountyAmount: parseBountyAmountFromIcon(profile.basicicons?.icon13),
  };
}
