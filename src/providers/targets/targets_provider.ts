import { makeAutoObservable, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { noFights } from "../../models/chaining/fights.ts";
import { TargetModel, targetModelFromJson } from "../../models/chaining/target_model.ts";
import { writtenOnce } from "../../models/record.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { idsOverReload } from "../../utils/over_reload.ts";
import { pause } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { askerOfFFScouter } from "../ffscouter/access.ts";
import {
  type Added,
  type AddOptions,
  type AskAbout,
  KeptPlayers,
  type Newcomer,
} from "../kept_players/kept_players.ts";
import { noColor } from "../notes/player_note.ts";
import { hospitalEndOf, isHospitalSort } from "../player_order.ts";
import type { RefreshRun } from "../refresh/paced_refresh.ts";
import { bountyIn, judgeFights } from "./fights.ts";
import { TargetChoices } from "./target_choices.ts";
import { passes } from "./target_filters.ts";
import { type OrderBy, sortTargets, type TargetSortType } from "./target_order.ts";

export type Attacks = AttackModel | ApiError;

/** More of them are asked about one a second. */
const mostUnpacedAfterAttacks = 40;
/** The game needs a moment until its attacks hold the last one. */
const afterAttacksSeconds = 15;
/** Targets who are to be read anew after a fight. */
export const attackedTargets = idsOverReload("kuvo_attackedTargets");

/** Other players whom the player keeps for attacking, with how the fights went. */
export class TargetsProvider {
  readonly choices = new TargetChoices();
  /** In the order that the player chose. */
  readonly list = new KeptPlayers<TargetModel>({
    name: "targets",
    twice: "Target already exists!",
    idOf: ({ playerId }) => playerId,
    read: targetModelFromJson,
    write: writtenOnce(TargetModel),
    stored: prefs.getTargetsList,
    store: prefs.setTargetsList,
    refreshing: (playerIds) => {
      this._askForScores(playerIds);
      const attacks = this.getAttacks();
      return (playerId) => askAbout(playerId, attacks);
    },
    mostUnpaced: 75,
    first: (targets) => this._firstOrder(targets),
    arranged: (targets) => this._inOrder(targets),
  });
  readonly refresh = this.list.refresh;
  readonly loaded = this.list.loaded;

  constructor() {
    makeAutoObservable(this, { choices: false, list: false, refresh: false, loaded: false }, { autoBind: true });
    // The player has just begun to prefer them, or the service to answer.
    reaction(
      () => find("SettingsProvider")?.preferFFScouterOverEstimated && askerOfFFScouter(),
      () => this._askForScores(this.targets.map(({ playerId }) => playerId!)),
    );
  }

  get targets(): readonly TargetModel[] {
    return this.list.players;
  }

  targetOf(playerId: number): TargetModel | undefined {
    return this.list.get(playerId);
  }

  /** Of the last fight; before the first one, what the battle-score service says if the player prefers it. -1: unknown. */
  getEffectiveFairFight(target: TargetModel): number {
    if (target.fairFight !== -1 || !find("SettingsProvider")?.preferFFScouterOverEstimated) return target.fairFight;
    return find("FFScouterCacheController")?.get(target.playerId ?? 0)?.fairFight ?? -1;
  }

  /** Whom the player's filters and search leave in the list. */
  shown(nowSeconds: number): readonly TargetModel[] {
    const { filters, colorFilterOut, filterText } = this.choices;
    const text = filterText.trim().toUpperCase();
    return this.targets.filter(
      (target) =>
        (target.name ?? "").toUpperCase().includes(text) &&
        (colorFilterOut.length === 0 || !colorFilterOut.includes(noteOf(target)?.color ?? noColor)) &&
        passes(target, filters, this.getEffectiveFairFight(target), nowSeconds),
    );
  }

  getAttacks(): Promise<Attacks> {
    return ApiCallsV1.getAttacks();
  }

  async addTarget(attacks: Attacks, targetId: string, options?: AddOptions): Promise<Added> {
    const added = await this.list.add(targetId, askWith(attacks), options);
    if (added.success) this._askForScores([Number(targetId)]);
    return added;
  }

  /** Whoever is in the list already is fetched anew. */
  async importTargets(newcomers: readonly Newcomer[], replacesAll = false): Promise<RefreshRun | ApiError> {
    const begin = async () => {
      const attacks = await this.getAttacks();
      return attacks instanceof ApiError ? attacks : askWith(attacks);
    };
    const run = await this.list.importAll(newcomers, begin, { replacesAll });
    if (!(run instanceof ApiError)) this._askForScores(newcomers.map(({ id }) => id));
    return run;
  }

  putBack(target: TargetModel): Promise<void> {
    return this.list.putBack(target);
  }

  deleteTargetById(targetId: string): Promise<void> {
    return this.list.remove(Number(targetId));
  }

  /** Ends what runs. */
  stop() {
    this.list.stop();
  }

  /** How they went is each player's own; the targets stay. */
  forgetFights(): Promise<void> {
    return this.list.change((targets) => targets.map(withoutFights));
  }

  wipeAllTargets(): Promise<void> {
    return this.list.wipe();
  }

  async sortTargets(sort: TargetSortType) {
    await this.loaded;
    this.choices.setCurrentSort(sort);
    await this.list.arrange();
  }

  updateTarget(playerId: number): Promise<boolean> {
    return this.list.update(playerId);
  }

  updateAllTargets(): Promise<RefreshRun> {
    return this.list.updateAll();
  }

  /** After a series of attacks in the browser, which may clear its list of ids right away. */
  updateTargetsAfterAttacks(targetIds: readonly string[]): Promise<void> {
    const attacked = new Set(targetIds.map(Number));
    return attackedTargets.until([...targetIds], async () => {
      await pause(afterAttacksSeconds);
      await this.loaded;
      const ids = this.targets.flatMap(({ playerId }) => (playerId && attacked.has(playerId) ? [playerId] : []));
      if (ids.length > 0) await this.list.updateSome(ids, mostUnpacedAfterAttacks).finished;
    });
  }

  /**
   * The stored form of the list as an online backup holds it. What can't be read in it leaves the list as it is. How
   * another player's fights went says nothing about this one's.
   */
  async restoreTargetsFromServerSave(texts: readonly string[], wipe: boolean, isOthers = false) {
    const read = await this.list.read(texts, "targets_backup_unreadable");
    const restored = isOthers ? read.map(withoutFights) : read;
    if (restored.length === 0 && texts.length > 0) throw new Error("None of the targets can be read");
    if (restored.length === 0) return;
    await this.loaded;
    const fresh = wipe ? restored : restored.filter(({ playerId }) => !this.targetOf(playerId!));
    await this.list.change((targets) => (wipe ? fresh : [...targets, ...fresh]));
    const notes = the("PlayerNotesController");
    await notes.loaded;
    // A note that is there is the player's last word.
    const noted = fresh.filter(
      ({ playerId, noteBackup, colorBackup }) =>
        (noteBackup || colorBackup) && !notes.getNoteForPlayer(String(playerId)),
    );
    await notes.setPlayerNotes(
      noted.map(({ playerId, noteBackup, colorBackup, name }) => ({
        playerId: String(playerId),
        note: noteBackup ?? "",
        color: colorBackup,
        playerName: name ?? "",
      })),
    );
    if (this.choices.currentSort) await this.list.arrange();
  }

  /** Another list's view of the targets, such as the game's own: `merge` gives the new list from the present one. */
  async replaceAll(merge: (targets: readonly TargetModel[]) => TargetModel[]) {
    await this.list.change((targets) => this._inOrder(merge(targets)));
    this._askForScores(this.targets.map(({ playerId }) => playerId!));
  }

  private _inOrder(targets: readonly TargetModel[]): TargetModel[] {
    const { currentSort, hospitalOkayAtTop: okayAtTop, secondarySortForOkay: okayOrder } = this.choices;
    if (!currentSort) this.choices.setCurrentSort("nameAsc");
    const by: OrderBy = { noteOf, fairFightOf: this.getEffectiveFairFight, okayAtTop, okayOrder };
    return sortTargets(targets, currentSort ?? "nameAsc", by);
  }

  /** As it was stored, unless the player has chosen an order. */
  private async _firstOrder(targets: readonly TargetModel[]): Promise<readonly TargetModel[]> {
    await this.choices.loaded;
    if (this._isByFairFight) await find("FFScouterCacheController")?.restored;
    this._askForScores(targets.map(({ playerId }) => playerId!));
    return this.choices.currentSort ? this._inOrder(targets) : targets;
  }

  private _askForScores(playerIds: readonly number[]) {
    if (!find("SettingsProvider")?.preferFFScouterOverEstimated) return;
    unawaited(async () => {
      const news = await find("FFScouterCacheController")?.ensureFresh([...playerIds]);
      if (news && this._isByFairFight) await this.list.arrange();
    }, "battle scores of targets");
  }
  /** Before the first fight that goes by scores, which may come later than the list. */
  private get _isByFairFight(): boolean {
    const { currentSort, secondarySortForOkay } = this.choices;
    const sort = currentSort && isHospitalSort(currentSort) ? secondarySortForOkay : currentSort;
    return sort === "ffAsc" || sort === "ffDes";
  }
}

const withoutFights = (target: TargetModel): TargetModel => ({ ...target, ...noFights });

const noteOf = ({ playerId }: TargetModel) => find("PlayerNotesController")?.getNoteForPlayer(String(playerId));

/** The player's own attacks are asked for once for many, and may still be on their way. */
async function askAbout(playerId: number, asked: Attacks | Promise<Attacks>) {
  const [fresh, attacks] = await Promise.all([ApiCallsV1.getTarget(String(playerId)), asked]);
  return fresh instanceof ApiError ? fresh : (before?: TargetModel) => completed(fresh, attacks, before);
}

/** For newcomers: they come with their fights or not at all. */
const askWith =
  (attacks: Attacks): AskAbout<TargetModel> =>
  async (playerId) =>
    attacks instanceof ApiError ? attacks : askAbout(playerId, attacks);

/** The game's profile with what only the app knows. Without the player's attacks, what earlier ones told stays. */
function completed(fresh: TargetModel, attacks: Attacks, before?: TargetModel): TargetModel {
  const kept = before && {
    respectGain: before.respectGain,
    fairFight: before.fairFight,
    userWonOrDefended: before.userWonOrDefended,
    personalNote: before.personalNote,
    personalNoteColor: before.personalNoteColor,
    noteBackup: before.noteBackup,
    colorBackup: before.colorBackup,
    timeAdded: before.timeAdded,
  };
  return {
    ...fresh,
    timeAdded: clock.now(),
    ...kept,
    ...(attacks instanceof ApiError ? {} : judgeFights(attacks, fresh, before)),
    hasFaction: (fresh.faction?.factionId ?? 0) !== 0,
    hospitalSort: hospitalEndOf(fresh.status),
    lastUpdated: clock.date(),
    bountyAmount: bountyIn(fresh.basicicons?.icon13),
  };
}
