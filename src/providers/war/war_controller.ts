import { compareShallow, computed, makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import { noFights } from "../../models/chaining/fights.ts";
import { WarSettings, type WarSortType, warSortTypes } from "../../models/chaining/war_settings.ts";
import { FactionModel, type Member } from "../../models/faction/faction_model.ts";
import { writtenOnce } from "../../models/record.ts";
import { LateWriter } from "../../services/late_writer.ts";
import { prefs } from "../../services/prefs.ts";
import { readableOf } from "../../services/stored_list.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { onceLoaded } from "../once_loaded.ts";
import { PacedRefresh } from "../refresh/paced_refresh.ts";
import { beholder } from "../strength/strength.ts";
import { isOut, releaseReminders } from "./releases.ts";
import { type Scouted, scout } from "./scouted.ts";
import { type AttributeRanges, attributeRanges, type SmartScore, smartScore } from "./smart_score.ts";
import { type Half, passes, usable } from "./war_filters.ts";
import { known, membersOf, readFaction, withMembers } from "./war_members.ts";
import { sortMembers } from "./war_order.ts";
import { WarUpdates } from "./war_updates.ts";

export type AddFactionResult =
  | { success: true; name: string }
  /** `error`: the game gave none; without it the faction is in the roster already. */
  | { success: false; error?: ApiError };

const storedSorts: Partial<Record<WarSortType, string>> = { travelDistanceDesc: "travelDistanceDes" };
const storedSort = (sort: WarSortType) => storedSorts[sort] ?? sort;

const textOf = writtenOnce(FactionModel);

type Unseen = "_writer" | "_onceLoaded";

/**
 * The enemy factions of a war, and how the player looks at them. Records never change: a change gives another one, so
 * that only the cards of those are drawn anew whom it is about. Everybody reads the same ordered list, `shown`.
 */
export class WarController {
  /** In the order added. A member that two factions hold is the first one's. */
  factions: readonly FactionModel[] = [];
  /** The stored roster is there. */
  initialised = false;
  currentSort: WarSortType = "levelDes";
  warSettings: WarSettings = WarSettings.empty();
  onlineFilterStatus: Half = 0;
  okayRedFilterStatus: Half = 0;
  countryFilterActive = false;
  travelingFilterStatus: Half = 0;
  /** Words for the switches that are on, in the order they were switched on. */
  activeFilters: readonly string[] = [];
  showChainWidget = true;
  /** Where the player is, as of the last quick update; empty before the first. */
  playerLocation = "";
  readonly refresh = new PacedRefresh();
  readonly updates = new WarUpdates(this);
  /** For the bell of a member in hospital or jail: `<ReminderButton reminders={war.releases} subject={playerId} />`. */
  readonly releases = releaseReminders(this);
  /** Changes wait for it. */
  readonly loaded: Promise<void>;
  /** The last minute, or when somebody was let go since: times in hospital run out without any news. */
  private _now = clock.seconds();
  private readonly _writer = new LateWriter("war roster", async () => {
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
        // The roster stays as it is when a change of settings changes nothing of it.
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

  /** All members with what is known of them, also the hidden ones. */
  get scouted(): readonly Scouted[] {
    const by = beholder();
    return this.members.map((member) => scout(member, by));
  }
  get attributeRanges(): AttributeRanges {
    return attributeRanges(this.scouted);
  }
  scoreOf(one: Scouted): SmartScore {
    return smartScore(one, this.warSettings, { ranges: this.attributeRanges, now: this._now });
  }

  /** Of the settings those that have something to go by. */
  get settingsInForce(): WarSettings {
    return usable(this.warSettings, this.scouted);
  }

  /** Whom the player sees, in their order, the pinned ones first: cards, attack series, updates and sharing follow it. */
  get shown(): readonly Scouted[] {
    const beside = { playerLocation: this.playerLocation, now: this._now };
    return this.ordered(this._ofFactionsShown.filter((one) => passes(one, this, this.settingsInForce, beside)));
  }

  /** For others to read, in the same order. The switches and ranges are the player's own look at the roster. */
  toShare(includesHidden: boolean): readonly Scouted[] {
    return this.ordered(includesHidden ? this.scouted : this._ofFactionsShown.filter(({ member }) => !member.hidden));
  }

  /** The pinned ones come first. */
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
    unawaited(this._writer.now(), "war roster");
  }
  hideMember(playerId: number, isHidden: boolean) {
    this.changeMember(playerId, (member) => ({ ...member, hidden: isHidden }));
    unawaited(this._writer.now(), "war roster");
  }
  /** All of its members disappear from the roster, or come back. */
  async filterFaction(factionId: number) {
    await this.loaded;
    this.updates.stop();
    this._setFactions(
      this.factions.map((faction) => (faction.ID === factionId ? { ...faction, hidden: !faction.hidden } : faction)),
    );
    await this._writer.now();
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
      // What it knows of their members comes with them, and nobody may have looked at it yet.
      find("TargetsProvider")?.loaded,
    ]);
    if (faction instanceof ApiError) return { success: false, error: faction };
    // The game answers for a faction that doesn't exist, too, with nothing in it.
    if (faction.ID !== Number(factionId)) return { success: false, error: new ApiError({ errorId: 6 }) };
    // Meanwhile it may have come in on another way.
    if (isThere()) return { success: false };
    this._setFactions([...this.factions, withMembers(faction, membersOf(faction).map(known(attacks)))]);
    await this._writer.now();
    this.updates.askForScores();
    return { success: true, name: faction.name ?? factionId };
  }

  /** Gives the way back for who did it by mistake: with all that was known of its members, and whose release was awaited. */
  async removeFaction(factionId: number): Promise<() => Promise<void>> {
    await this.loaded;
    this.updates.stop();
    const removed = this.factions.filter(({ ID }) => ID === factionId);
    const awaited = this.releases.planned.filter(({ subject }) =>
      removed.some(({ members }) => members.has(String(subject))),
    );
    this._setFactions(this.factions.filter(({ ID }) => ID !== factionId));
    // The way back doesn't wait until the roster is written: the player may take it at once, and then leave.
    unawaited(this._writer.now(), "war roster");
    unawaited(this.updates.check(true), "war roster");
    return async () => {
      if (this.isInRoster(factionId)) return;
      this._setFactions([...this.factions, ...removed]);
      await Promise.all([this._writer.now(), this.releases.setAgain(awaited)]);
    };
  }

  /** Neither switches nor ranges leave anybody out; the ranges are kept for another time. */
  showAll() {
    this.changeSettings({ filtersEnabled: false });
    this.setOnlineFilter(0);
    this.setOkayRedFilter(0);
    this.setTravelingFilterStatus(0);
    this.setCountryFilterActive(false);
  }
  /** Order, score and filters as for a new player; the factions stay. */
  resetSettings() {
    this.changeSettings(WarSettings.empty());
    this.sortTargets("levelDes");
    this.showAll();
  }

  /** How fights went and how the player compares is each player's own; the factions stay. */
  async forgetFights() {
    await this.loaded;
    const forget = (member: Member) => ({ ...member, ...noFights, statsComparisonSuccess: false });
    this.changeMembers(new Map(this.members.map(({ memberId }) => [String(memberId), forget])));
    await this._writer.now();
  }

  // What the updates change

  /** The new record goes to wherever the member stands by then; one that was removed stays removed. */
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
    this._writer.later();
  }
  /** What the game says of a faction now, and who is in it. */
  setFaction(fresh: FactionModel, members: readonly Member[]) {
    this.factions = this.factions.map((faction) =>
      faction.ID === fresh.ID
        ? withMembers({ ...fresh, hidden: faction.hidden, name: fresh.name ?? faction.name }, members)
        : faction,
    );
    this._writer.later();
  }
  setPlayerLocation(place: string) {
    this.playerLocation = place;
  }

  /** After a series of attacks in the browser, which may clear its list of ids right away. */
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
    // The clock may have been set back: the game's time isn't known at the start.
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
    const factions = await readableOf("war_factions_unreadable", await prefs.getWarFactions(), readFaction);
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
