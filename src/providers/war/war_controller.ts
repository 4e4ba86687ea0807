import { compareShallow, computed, makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import { defaultRespectAndLatestResult } from "../../models/chaining/fight_results.ts";
import { WarSettings, type WarSortType, warSortTypes } from "../../models/chaining/war_settings.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { createCachedSerializer } from "../../models/record.ts";
import { ListSaver } from "../../services/list_saver.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable } from "../../services/stored_list.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { createChangeDeferrerUntilLoaded } from "../defer_changes_until_loaded.ts";
import { PlayerRefresher } from "../refresh/player_refresher.ts";
import { getOwnStatsAndPreferences } from "../strength/strength.ts";
import { collectMemberData, type MemberData } from "./member_data.ts";
import { createReleaseReminders, isReleasedSinceUpdate } from "./release_reminders.ts";
import { type AttributeRanges, calculateAttributeRanges, calculateSmartScore, type SmartScore } from "./smart_score.ts";
import { isMemberVisible, removeUnusableStatFilters, type TwoOptionFilterState } from "./war_filters.ts";
import { WarMemberUpdater } from "./war_member_updater.ts";
import {
  completeNewMember,
  copyFactionReplacingMembers,
  listMembersWithIds,
  parseStoredFaction,
} from "./war_members.ts";
import { sortMembers } from "./war_order.ts";

export type AddFactionResult =
  | { success: true; name: string }
  /** The game's error. Missing if the faction is already in the list. */
  | { success: false; error?: ApiError };

/** Names of sorts in the stored settings, where they differ from `WarSortType`. */
const storedSortNameExceptions: Partial<Record<WarSortType, string>> = { travelDistanceDesc: "travelDistanceDes" };
const toStoredSortName = (sort: WarSortType) => storedSortNameExceptions[sort] ?? sort;

const serializeFaction = createCachedSerializer(FactionModel);

/**
 * The enemy factions in a war, with the user's order, filters and settings. Factions and members are immutable: a
 * change creates a new object, so that only the cards of changed members are rendered again. The war page, attack
 * series and updates all use the same filtered and sorted list, `filteredMembers`.
 */
export class WarController {
  /**
   * Factions in the order in which they were added. A member who appears in two factions belongs to the first one.
   */
  factions: readonly FactionModel[] = [];
  /** Whether the stored factions are loaded. */
  initialised = false;
  currentSort: WarSortType = "levelDes";
  warSettings: WarSettings = WarSettings.createEmptyRecord();
  onlineFilterStatus: TwoOptionFilterState = 0;
  okayRedFilterStatus: TwoOptionFilterState = 0;
  countryFilterActive = false;
  travelingFilterStatus: TwoOptionFilterState = 0;
  /** Names of the active filter buttons, e.g. "offline", in the order in which they were switched on. */
  activeFilters: readonly string[] = [];
  showChainWidget = true;
  /** The user's country when the members were last updated; empty before that. */
  playerLocation = "";
  readonly playerRefresher = new PlayerRefresher();
  readonly memberUpdater = new WarMemberUpdater(this);
  /**
   * Reminders for members who leave hospital or jail: `<ReminderButton reminders={war.memberReleaseReminders}
   * eventId={playerId} eventName="release" />`.
   */
  readonly memberReleaseReminders = createReleaseReminders(this);
  /** Resolves when the stored factions and settings are loaded. Changes wait for that. */
  readonly whenLoaded: Promise<void>;
  /**
   * The current time for filters and scores, in epoch seconds. Advances only once a minute and when a member leaves
   * hospital or jail, so that the list isn't calculated every second.
   */
  private _coarseNowSeconds = clock.getEpochSeconds();
  readonly #rosterSaver = new ListSaver("war roster", async () => {
    await this.whenLoaded;
    await prefs.setWarFactions(this.factions.map(serializeFaction));
  });
  readonly #runOnceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable(
      this,
      {
        factions: observableRef,
        warSettings: observableRef,
        activeFilters: observableRef,
        playerRefresher: false,
        memberUpdater: false,
        memberReleaseReminders: false,
        whenLoaded: false,

        // Returns the same array if nothing in it has changed, so that views don't render again.
        filteredMembers: computed({ equals: compareShallow }),
      },
      { autoBind: true },
    );
    this.whenLoaded = this._loadRosterAndSettings();
    this.#runOnceLoaded = createChangeDeferrerUntilLoaded(this.whenLoaded, "war settings");
    taskTicker.runEverySeconds(1, this._updateCoarseNow);
  }

  // Reading the list of members

  get members(): readonly Member[] {
    return [...this._membersById.values()];
  }
  getMember(playerId: number): Member | undefined {
    return this._membersById.get(playerId);
  }
  get hiddenMembers(): readonly Member[] {
    return this.members.filter(({ hidden }) => hidden);
  }
  isFactionAdded(factionId: number): boolean {
    return this.factions.some(({ ID }) => ID === factionId);
  }

  /** All members, including hidden ones, with spies, notes and other data about them. */
  get allMemberData(): readonly MemberData[] {
    const context = getOwnStatsAndPreferences();
    return this.members.map((member) => collectMemberData(member, context));
  }
  get attributeRanges(): AttributeRanges {
    return calculateAttributeRanges(this.allMemberData);
  }
  getSmartScore(member: MemberData): SmartScore {
    return calculateSmartScore(member, this.warSettings, {
      ranges: this.attributeRanges,
      nowSeconds: this._coarseNowSeconds,
    });
  }

  /** The settings without filters for battle stats that are unknown for all members, as they would hide everybody. */
  get settingsWithoutUnusableStatFilters(): WarSettings {
    return removeUnusableStatFilters(this.warSettings, this.allMemberData);
  }

  /** The members that pass all filters, in the user's order, pinned ones first. */
  get filteredMembers(): readonly MemberData[] {
    const context = { playerLocation: this.playerLocation, now: this._coarseNowSeconds };
    return this.sortMembers(
      this._membersOfVisibleFactions.filter((member) =>
        isMemberVisible(member, this, this.settingsWithoutUnusableStatFilters, context),
      ),
    );
  }

  /** Returns the members whose stats the user shares, in the user's order. Filters don't apply to them. */
  getUnfilteredMembersToShare(includesHidden: boolean): readonly MemberData[] {
    return this.sortMembers(
      includesHidden ? this.allMemberData : this._membersOfVisibleFactions.filter(({ member }) => !member.hidden),
    );
  }

  /** Sorts members by the chosen order, pinned ones first. */
  sortMembers(members: readonly MemberData[]): MemberData[] {
    const sort = (group: readonly MemberData[]) =>
      sortMembers(group, this.currentSort, this.warSettings, {
        score: (member) => this.getSmartScore(member).total,
        now: this._coarseNowSeconds,
      });
    return [
      ...sort(members.filter(({ member }) => member.pinned)),
      ...sort(members.filter(({ member }) => !member.pinned)),
    ];
  }

  // Changes by the user: settings, filters, pinned and hidden members, factions

  /** Sets and saves the order in which `filteredMembers` are sorted. */
  sortTargets(currentSort: WarSortType) {
    this._setAndSave({ currentSort }, () => prefs.setWarMembersSort(toStoredSortName(currentSort)));
  }
  changeSettings(change: Partial<WarSettings>) {
    this.#runOnceLoaded(() => {
      const warSettings = { ...this.warSettings, ...change };
      this._setAndSave({ warSettings }, () => prefs.setWarSettings(warSettings));
    });
  }
  setOnlineFilter(status: TwoOptionFilterState) {
    this._setAndSave({ onlineFilterStatus: status }, () => prefs.setOnlineFilterInWars(status));
    this._updateActiveFilterNames(["online/idle", "offline"], status);
  }
  setOkayRedFilter(status: TwoOptionFilterState) {
    this._setAndSave({ okayRedFilterStatus: status }, () => prefs.setOkayRedFilterInWars(status));
    this._updateActiveFilterNames(["okay", "red"], status);
  }
  setTravelingFilterStatus(status: TwoOptionFilterState) {
    this._setAndSave({ travelingFilterStatus: status }, () => prefs.setTravelingFilterInWars(status));
    this._updateActiveFilterNames(["abroad", "not abroad"], status);
  }
  setCountryFilterActive(isActive: boolean) {
    this._setAndSave({ countryFilterActive: isActive }, () => prefs.setCountryFilterInWars(isActive));
    this._updateActiveFilterNames(["same country"], isActive ? 1 : 0);
  }
  toggleChainWidget() {
    const showChainWidget = !this.showChainWidget;
    this._setAndSave({ showChainWidget }, () => prefs.setShowChainWidgetInWars(showChainWidget));
  }

  /** Pins a member to the top of the list, or unpins them. */
  pinMember(playerId: number, isPinned: boolean) {
    this.changeMember(playerId, (member) => ({ ...member, pinned: isPinned }));
    unawaited(this.#rosterSaver.saveNow(), "war roster");
  }
  /** Hides a member, or shows them again. */
  hideMember(playerId: number, isHidden: boolean) {
    this.changeMember(playerId, (member) => ({ ...member, hidden: isHidden }));
    unawaited(this.#rosterSaver.saveNow(), "war roster");
  }
  /** Hides all members of a faction, or shows them again. */
  async filterFaction(factionId: number) {
    await this.whenLoaded;
    this.memberUpdater.stopDisplayedRefreshRuns();
    this._setFactionsWithoutSaving(
      this.factions.map((faction) => (faction.ID === factionId ? { ...faction, hidden: !faction.hidden } : faction)),
    );
    await this.#rosterSaver.saveNow();
  }

  async addFaction(factionId: string): Promise<AddFactionResult> {
    await this.whenLoaded;
    const isAlreadyAdded = () => this.isFactionAdded(Number(factionId));
    if (isAlreadyAdded()) return { success: false };
    if (!isPlayerId(factionId)) return { success: false, error: new ApiError({ errorId: 6 }) };
    this.memberUpdater.stopDisplayedRefreshRuns();
    const [attacks, faction] = await Promise.all([
      ApiCallsV1.getAttacks(),
      ApiCallsV1.getFaction(factionId),
      // Waits for the target list, because the new members take their fight results from there.
      find("TargetsProvider")?.whenLoaded,
    ]);
    if (faction instanceof ApiError) return { success: false, error: faction };
    // Rejects an unknown id, for which the game returns an empty faction instead of an error.
    if (faction.ID !== Number(factionId)) return { success: false, error: new ApiError({ errorId: 6 }) };
    // Checks again, because the faction may have been added in another way during the requests.
    if (isAlreadyAdded()) return { success: false };
    this._setFactionsWithoutSaving([
      ...this.factions,
      copyFactionReplacingMembers(
        faction,
        listMembersWithIds(faction).map((member) => completeNewMember(member, attacks)),
      ),
    ]);
    await this.#rosterSaver.saveNow();
    this.memberUpdater.fetchBattleScoresIfPreferred();
    return { success: true, name: faction.name ?? factionId };
  }

  /** Removes a faction. Returns a function that restores the faction with its members' data and reminders. */
  async removeFaction(factionId: number): Promise<() => Promise<void>> {
    await this.whenLoaded;
    this.memberUpdater.stopDisplayedRefreshRuns();
    const removedFactions = this.factions.filter(({ ID }) => ID === factionId);
    const removedReminders = this.memberReleaseReminders.plannedReminders.filter(({ subject }) =>
      removedFactions.some(({ members }) => members.has(String(subject))),
    );
    this._setFactionsWithoutSaving(this.factions.filter(({ ID }) => ID !== factionId));
    // Doesn't wait for the save, so that the user can undo the change at once.
    unawaited(this.#rosterSaver.saveNow(), "war roster");
    unawaited(this.memberUpdater.updateMembershipIfDue(0), "war roster");
    return async () => {
      if (this.isFactionAdded(factionId)) return;
      this._setFactionsWithoutSaving([...this.factions, ...removedFactions]);
      await Promise.all([
        this.#rosterSaver.saveNow(),
        this.memberReleaseReminders.restoreCancelledReminders(removedReminders),
      ]);
    };
  }

  /** Turns off the filter buttons and the range filters. The chosen ranges are kept. */
  turnOffAllFilters() {
    this.changeSettings({ filtersEnabled: false });
    this.setOnlineFilter(0);
    this.setOkayRedFilter(0);
    this.setTravelingFilterStatus(0);
    this.setCountryFilterActive(false);
  }
  /** Resets order, smart score and filters to the defaults. The factions stay. */
  resetSortingAndFilters() {
    this.changeSettings(WarSettings.createEmptyRecord());
    this.sortTargets("levelDes");
    this.turnOffAllFilters();
  }

  /** Clears the former user's fight results and comparisons with the members. The factions stay. */
  async clearFightResultsAndComparisons() {
    await this.whenLoaded;
    const clearResults = (member: Member) => ({
      ...member,
      ...defaultRespectAndLatestResult,
      statsComparisonSuccess: false,
    });
    this.changeMembers(new Map(this.members.map(({ memberId }) => [String(memberId), clearResults])));
    await this.#rosterSaver.saveNow();
  }

  // Changes by updates from the game

  /** Changes a member in the current list. Does nothing if the member has been removed meanwhile. */
  changeMember(playerId: number, change: (member: Member) => Member) {
    this.changeMembers(new Map([[String(playerId), change]]));
  }
  changeMembers(changes: ReadonlyMap<string, (member: Member) => Member>) {
    const pendingChanges = new Map(changes);
    this.factions = this.factions.map((faction) => {
      const memberChanges = [...pendingChanges].filter(([id]) => faction.members.has(id));
      if (memberChanges.length === 0) return faction;
      const members = new Map(faction.members);
      for (const [id, change] of memberChanges) {
        members.set(id, change(members.get(id)!));
        pendingChanges.delete(id);
      }
      return { ...faction, members };
    });
    this.#rosterSaver.saveLater();
  }
  /** Replaces a faction and its members with new data from the game. Keeps whether the faction is hidden. */
  replaceFaction(newFaction: FactionModel, members: readonly Member[]) {
    this.factions = this.factions.map((faction) =>
      faction.ID === newFaction.ID
        ? copyFactionReplacingMembers(
            { ...newFaction, hidden: faction.hidden, name: newFaction.name ?? faction.name },
            members,
          )
        : faction,
    );
    this.#rosterSaver.saveLater();
  }
  setUserLocation(location: string) {
    this.playerLocation = location;
  }

  /**
   * Refreshes attacked members after a series of attacks in the browser, with a short delay. The caller may clear its
   * array of ids right after the call.
   */
  updateSomeMembersAfterAttack(playerIds: readonly string[]) {
    return this.memberUpdater.updateAfterAttacks(playerIds);
  }

  private get _membersOfVisibleFactions(): readonly MemberData[] {
    const hiddenFactions = this.factions.filter(({ hidden }) => hidden);
    return this.allMemberData.filter(
      ({ member }) => !hiddenFactions.some(({ members }) => members.has(String(member.memberId))),
    );
  }

  private get _membersById(): ReadonlyMap<number, Member> {
    const membersById = new Map<number, Member>();
    for (const { members } of this.factions) {
      for (const member of members.values())
        if (!membersById.has(member.memberId)) membersById.set(member.memberId, member);
    }
    return membersById;
  }

  private _updateActiveFilterNames(choiceTexts: readonly string[], status: TwoOptionFilterState) {
    this.#runOnceLoaded(() => {
      const filterText = choiceTexts[status - 1];
      const activeFilters = [
        ...this.activeFilters.filter((text) => !choiceTexts.includes(text)),
        ...(filterText ? [filterText] : []),
      ];
      this._setAndSave({ activeFilters }, () => prefs.setFilterListInWars(activeFilters));
    });
  }

  private _updateCoarseNow() {
    const now = clock.getEpochSeconds();
    const isNewlyReleased = (member: Member) =>
      isReleasedSinceUpdate(member, now) && !isReleasedSinceUpdate(member, this._coarseNowSeconds);
    // Also updates the time if the clock was set back, which happens when the app learns the game's time after its
    // start.
    if (now < this._coarseNowSeconds || now - this._coarseNowSeconds >= 60 || this.members.some(isNewlyReleased))
      this._coarseNowSeconds = now;
  }

  private _setFactionsWithoutSaving(factions: readonly FactionModel[]) {
    this.factions = factions;
  }

  private _setAndSave(values: Partial<WarController>, save: () => Promise<void>) {
    this.#runOnceLoaded(() => {
      Object.assign(this, values);
      unawaited(save, "war settings");
    });
  }

  private async _loadRosterAndSettings() {
    const factions = await readEntriesSavingUnreadable(
      "war_factions_unreadable",
      await prefs.getWarFactions(),
      parseStoredFaction,
    );
    const sort = await prefs.getWarMembersSort();
    const values = {
      factions,
      activeFilters: await prefs.getFilterListInWars(),
      onlineFilterStatus: toValidFilterState(await prefs.getOnlineFilterInWars()),
      okayRedFilterStatus: toValidFilterState(await prefs.getOkayRedFilterInWars()),
      countryFilterActive: await prefs.getCountryFilterInWars(),
      travelingFilterStatus: toValidFilterState(await prefs.getTravelingFilterInWars()),
      showChainWidget: await prefs.getShowChainWidgetInWars(),
      warSettings: await prefs.getWarSettings(),
      currentSort: warSortTypes.find((one) => toStoredSortName(one) === sort) ?? "levelDes",
      initialised: true,
    };
    runInAction(() => Object.assign(this, values));
    log(`${this.members.length} members of ${factions.length} factions at war`);
  }
}

const toValidFilterState = (stored: number): TwoOptionFilterState => (stored === 1 || stored === 2 ? stored : 0);
