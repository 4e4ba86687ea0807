import { compareShallow, computed, makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import { unknownFightResults } from "../../models/chaining/fight_results.ts";
import { WarSettings, type WarSortType, warSortTypes } from "../../models/chaining/war_settings.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { createCachedWriter } from "../../models/record.ts";
import { ListSaver } from "../../services/list_saver.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntries } from "../../services/stored_list.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { onceLoaded } from "../once_loaded.ts";
import { PacedRefresh } from "../refresh/paced_refresh.ts";
import { getStrengthContext } from "../strength/strength.ts";
import { isOut, releaseReminders } from "./releases.ts";
import { type Scouted, scout } from "./scouted.ts";
import { type AttributeRanges, attributeRanges, type SmartScore, smartScore } from "./smart_score.ts";
import { type Half, passes, usable } from "./war_filters.ts";
import { known, membersOf, readFaction, withMembers } from "./war_members.ts";
import { sortMembers } from "./war_order.ts";
import { WarUpdates } from "./war_updates.ts";

export type AddFactionResult =
  | { success: true; name: string }
  /** The game's error. Missing if the faction is already in the list. */
  | { success: false; error?: ApiError };

const storedSorts: Partial<Record<WarSortType, string>> = { travelDistanceDesc: "travelDistanceDes" };
const storedSort = (sort: WarSortType) => storedSorts[sort] ?? sort;

const textOf = createCachedWriter(FactionModel);

type Unseen = "_writer" | "_onceLoaded";

/**
 * The enemy factions in a war, with the user's order, filters and settings. All records are immutable: a change creates
 * a new record, so that only the cards of changed members are rendered again. All parts of the app use the same
 * filtered and sorted list, `shown`.
 */
export class WarController {
  /**
   * Factions in the order in which they were added. A member who appears in two factions belongs to the first one.
   */
  factions: readonly FactionModel[] = [];
  /** Whether the stored factions are loaded. */
  initialised = false;
  currentSort: WarSortType = "levelDes";
  warSettings: WarSettings = WarSettings.empty();
  onlineFilterStatus: Half = 0;
  okayRedFilterStatus: Half = 0;
  countryFilterActive = false;
  travelingFilterStatus: Half = 0;
  /** Texts of the active filters, in the order in which they were switched on. */
  activeFilters: readonly string[] = [];
  showChainWidget = true;
  /** The user's country at the last quick update; empty before the first one. */
  playerLocation = "";
  readonly refresh = new PacedRefresh();
  readonly updates = new WarUpdates(this);
  /**
   * Reminders for members who leave hospital or jail: `<ReminderButton reminders={war.releases} subject={playerId} />`.
   */
  readonly releases = releaseReminders(this);
  /** Resolves when the stored values are loaded. Changes wait for that. */
  readonly loaded: Promise<void>;
  /**
   * The time for filters and scores, in epoch seconds. Advances once a minute and when a member leaves hospital,
   * because that needs no response from the game.
   */
  private _now = clock.seconds();
  private readonly _writer = new ListSaver("war roster", async () => {
    await this.loaded;
    await prefs.setWarFactions(this.factions.map(textOf));
  });
  private readonly _onceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable<WarController, Unseen>(
      this,
      {
        factions: observableRef,
        warSettings: observableRef,
        activeFilters: observableRef,
        refresh: false,
        updates: false,
        releases: false,
        loaded: false,
        _writer: false,
        _onceLoaded: false,
        // Returns the same array if nothing in it has changed, so that views don't render again.
        shown: computed({ equals: compareShallow }),
      },
      { autoBind: true },
    );
    this.loaded = this._load();
    this._onceLoaded = onceLoaded(this.loaded, "war settings");
    ticker.every(1, this._lookAtClock);
  }

  // Who is there

  get members(): readonly Member[] {
    return [...this._byId.values()];
  }
  memberOf(playerId: number): Member | undefined {
    return this._byId.get(playerId);
  }
  get hiddenMembers(): readonly Member[] {
    return this.members.filter(({ hidden }) => hidden);
  }
  isInRoster(factionId: number): boolean {
    return this.factions.some(({ ID }) => ID === factionId);
  }

  /** All members with their known data, including the hidden ones. */
  get scouted(): readonly Scouted[] {
    const by = getStrengthContext();
    return this.members.map((member) => scout(member, by));
  }
  get attributeRanges(): AttributeRanges {
    return attributeRanges(this.scouted);
  }
  scoreOf(one: Scouted): SmartScore {
    return smartScore(one, this.warSettings, { ranges: this.attributeRanges, now: this._now });
  }

  /** The settings without filters for values that are unknown for all members. */
  get settingsInForce(): WarSettings {
    return usable(this.warSettings, this.scouted);
  }

  /** The visible members in the user's order, pinned ones first. Used for cards, attack series, updates and sharing. */
  get shown(): readonly Scouted[] {
    const beside = { playerLocation: this.playerLocation, now: this._now };
    return this.ordered(this._ofFactionsShown.filter((one) => passes(one, this, this.settingsInForce, beside)));
  }

  /** Returns the members to share with others, in the same order. The user's filters don't apply. */
  toShare(includesHidden: boolean): readonly Scouted[] {
    return this.ordered(includesHidden ? this.scouted : this._ofFactionsShown.filter(({ member }) => !member.hidden));
  }

  /** Sorts members by the chosen order, pinned ones first. */
  ordered(members: readonly Scouted[]): Scouted[] {
    const sort = (some: readonly Scouted[]) =>
      sortMembers(some, this.currentSort, this.warSettings, {
        score: (one) => this.scoreOf(one).total,
        now: this._now,
      });
    return [
      ...sort(members.filter(({ member }) => member.pinned)),
      ...sort(members.filter(({ member }) => !member.pinned)),
    ];
  }

  // What the player changes

  sortTargets(currentSort: WarSortType) {
    this._set({ currentSort }, () => prefs.setWarMembersSort(storedSort(currentSort)));
  }
  changeSettings(change: Partial<WarSettings>) {
    this._onceLoaded(() => {
      const warSettings = { ...this.warSettings, ...change };
      this._set({ warSettings }, () => prefs.setWarSettings(warSettings));
    });
  }
  setOnlineFilter(status: Half) {
    this._set({ onlineFilterStatus: status }, () => prefs.setOnlineFilterInWars(status));
    this._say(["online/idle", "offline"], status);
  }
  setOkayRedFilter(status: Half) {
    this._set({ okayRedFilterStatus: status }, () => prefs.setOkayRedFilterInWars(status));
    this._say(["okay", "red"], status);
  }
  setTravelingFilterStatus(status: Half) {
    this._set({ travelingFilterStatus: status }, () => prefs.setTravelingFilterInWars(status));
    this._say(["abroad", "not abroad"], status);
  }
  setCountryFilterActive(isActive: boolean) {
    this._set({ countryFilterActive: isActive }, () => prefs.setCountryFilterInWars(isActive));
    this._say(["same country"], isActive ? 1 : 0);
  }
  toggleChainWidget() {
    const showChainWidget = !this.showChainWidget;
    this._set({ showChainWidget }, () => prefs.setShowChainWidgetInWars(showChainWidget));
  }

  pinMember(playerId: number, isPinned: boolean) {
    this.changeMember(playerId, (member) => ({ ...member, pinned: isPinned }));
    unawaited(this._writer.saveNow(), "war roster");
  }
  hideMember(playerId: number, isHidden: boolean) {
    this.changeMember(playerId, (member) => ({ ...member, hidden: isHidden }));
    unawaited(this._writer.saveNow(), "war roster");
  }
  /** Hides all members of a faction, or shows them again. */
  async filterFaction(factionId: number) {
    await this.loaded;
    this.updates.stop();
    this._setFactions(
      this.factions.map((faction) => (faction.ID === factionId ? { ...faction, hidden: !faction.hidden } : faction)),
    );
    await this._writer.saveNow();
  }

  async addFaction(factionId: string): Promise<AddFactionResult> {
    await this.loaded;
    const isThere = () => this.isInRoster(Number(factionId));
    if (isThere()) return { success: false };
    if (!isPlayerId(factionId)) return { success: false, error: new ApiError({ errorId: 6 }) };
    this.updates.stop();
    const [attacks, faction] = await Promise.all([
      ApiCallsV1.getAttacks(),
      ApiCallsV1.getFaction(factionId),
      // Waits for the target list, because the new members take their fight results from there.
      find("TargetsProvider")?.loaded,
    ]);
    if (faction instanceof ApiError) return { success: false, error: faction };
    // For an unknown id, the game returns an empty faction instead of an error.
    if (faction.ID !== Number(factionId)) return { success: false, error: new ApiError({ errorId: 6 }) };
    // The faction may have been added in another way during the requests.
    if (isThere()) return { success: false };
    this._setFactions([...this.factions, withMembers(faction, membersOf(faction).map(known(attacks)))]);
    await this._writer.saveNow();
    this.updates.askForScores();
    return { success: true, name: faction.name ?? factionId };
  }

  /** Removes a faction. Returns a function that restores the faction with its members' data and reminders. */
  async removeFaction(factionId: number): Promise<() => Promise<void>> {
    await this.loaded;
    this.updates.stop();
    const removed = this.factions.filter(({ ID }) => ID === factionId);
    const awaited = this.releases.plannedReminders.filter(({ subject }) =>
      removed.some(({ members }) => members.has(String(subject))),
    );
    this._setFactions(this.factions.filter(({ ID }) => ID !== factionId));
    // Doesn't wait for the save, so that the user can undo the change at once.
    unawaited(this._writer.saveNow(), "war roster");
    unawaited(this.updates.check(true), "war roster");
    return async () => {
      if (this.isInRoster(factionId)) return;
      this._setFactions([...this.factions, ...removed]);
      await Promise.all([this._writer.saveNow(), this.releases.restore(awaited)]);
    };
  }

  /** Turns off all filters. The ranges in the settings are kept. */
  showAll() {
    this.changeSettings({ filtersEnabled: false });
    this.setOnlineFilter(0);
    this.setOkayRedFilter(0);
    this.setTravelingFilterStatus(0);
    this.setCountryFilterActive(false);
  }
  /** Resets order, smart score and filters to the defaults. The factions stay. */
  resetSettings() {
    this.changeSettings(WarSettings.empty());
    this.sortTargets("levelDes");
    this.showAll();
  }

  /** Clears fight results and comparisons, because they belong to the former user. The factions stay. */
  async forgetFights() {
    await this.loaded;
    const forget = (member: Member) => ({ ...member, ...unknownFightResults, statsComparisonSuccess: false });
    this.changeMembers(new Map(this.members.map(({ memberId }) => [String(memberId), forget])));
    await this._writer.saveNow();
  }

  // What the updates change

  /** Changes a member in the current list. Does nothing if the member has been removed meanwhile. */
  changeMember(playerId: number, change: (member: Member) => Member) {
    this.changeMembers(new Map([[String(playerId), change]]));
  }
  changeMembers(changes: ReadonlyMap<string, (member: Member) => Member>) {
    const left = new Map(changes);
    this.factions = this.factions.map((faction) => {
      const changed = [...left].filter(([id]) => faction.members.has(id));
      if (changed.length === 0) return faction;
      const members = new Map(faction.members);
      for (const [id, change] of changed) {
        members.set(id, change(members.get(id)!));
        left.delete(id);
      }
      return { ...faction, members };
    });
    this._writer.saveLater();
  }
  /** Replaces a faction and its members with new data from the game. */
  setFaction(fresh: FactionModel, members: readonly Member[]) {
    this.factions = this.factions.map((faction) =>
      faction.ID === fresh.ID
        ? withMembers({ ...fresh, hidden: faction.hidden, name: fresh.name ?? faction.name }, members)
        : faction,
    );
    this._writer.saveLater();
  }
  setPlayerLocation(place: string) {
    this.playerLocation = place;
  }

  /**
   * Refreshes attacked members after a series of attacks in the browser. The caller may clear its array of ids right
   * after the call.
   */
  updateSomeMembersAfterAttack(playerIds: readonly string[]) {
    return this.updates.afterAttacks(playerIds);
  }

  private get _ofFactionsShown(): readonly Scouted[] {
    const away = this.factions.filter(({ hidden }) => hidden);
    return this.scouted.filter(({ member }) => !away.some(({ members }) => members.has(String(member.memberId))));
  }

  private get _byId(): ReadonlyMap<number, Member> {
    const all = new Map<number, Member>();
    for (const { members } of this.factions) {
      for (const member of members.values()) if (!all.has(member.memberId)) all.set(member.memberId, member);
    }
    return all;
  }

  private _say(words: readonly string[], status: Half) {
    this._onceLoaded(() => {
      const word = words[status - 1];
      const activeFilters = [...this.activeFilters.filter((one) => !words.includes(one)), ...(word ? [word] : [])];
      this._set({ activeFilters }, () => prefs.setFilterListInWars(activeFilters));
    });
  }

  private _lookAtClock() {
    const now = clock.seconds();
    const isFree = (member: Member) => isOut(member, now) && !isOut(member, this._now);
    // The clock can be set back when the app learns the game's time after its start.
    if (now < this._now || now - this._now >= 60 || this.members.some(isFree)) this._now = now;
  }

  private _setFactions(factions: readonly FactionModel[]) {
    this.factions = factions;
  }

  private _set(values: Partial<WarController>, write: () => Promise<void>) {
    this._onceLoaded(() => {
      Object.assign(this, values);
      unawaited(write, "war settings");
    });
  }

  private async _load() {
    const factions = await readEntries("war_factions_unreadable", await prefs.getWarFactions(), readFaction);
    const sort = await prefs.getWarMembersSort();
    const values = {
      factions,
      activeFilters: await prefs.getFilterListInWars(),
      onlineFilterStatus: half(await prefs.getOnlineFilterInWars()),
      okayRedFilterStatus: half(await prefs.getOkayRedFilterInWars()),
      countryFilterActive: await prefs.getCountryFilterInWars(),
      travelingFilterStatus: half(await prefs.getTravelingFilterInWars()),
      showChainWidget: await prefs.getShowChainWidgetInWars(),
      warSettings: await prefs.getWarSettings(),
      currentSort: warSortTypes.find((one) => storedSort(one) === sort) ?? "levelDes",
      initialised: true,
    };
    runInAction(() => Object.assign(this, values));
    log(`${this.members.length} members of ${factions.length} factions at war`);
  }
}

const half = (stored: number): Half => (stored === 1 || stored === 2 ? stored : 0);
