import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { AttackModel } from "../../models/chaining/attack_model.ts";
import { TargetModel, targetModelFromJson } from "../../models/chaining/target_model.ts";
import { writtenOnce } from "../../models/record.ts";
import { LateWriter } from "../../services/late_writer.ts";
import { prefs } from "../../services/prefs.ts";
import { readableOf } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { pause } from "../../utils/pause.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { noColor } from "../notes/player_note.ts";
import { hospitalEndOf, isHospitalSort } from "../player_order.ts";
import { PacedRefresh, type RefreshOne, type RefreshRun } from "../refresh/paced_refresh.ts";
import { bountyIn, judgeFights, noFights } from "./fights.ts";
import { TargetChoices } from "./target_choices.ts";
import { passes } from "./target_filters.ts";
import { type OrderBy, sortTargets, type TargetSortType } from "./target_order.ts";
import { writeBackup } from "./targets_backup.ts";

export type Attacks = AttackModel | ApiError;

export type AddTargetResult =
  | { success: true; targetId: string; targetName: string }
  | { success: false; errorReason: string; error: ApiError | null };

/** Somebody of a backup or another site. */
export interface Newcomer {
  id: number;
  notes: string;
  notesColor: string;
}

interface AddOptions {
  notes?: string;
  notesColor?: string;
  /** Whoever is in the list already is fetched anew and keeps their place. */
  replaces?: boolean;
}

/** From so many on, one a second: the game counts the calls of a minute. */
const unpaced = { all: 75, afterAttacks: 40, imports: 60 };
const paceOf = (count: number, most: number) => ({ everyMs: count > most ? 1000 : 0 });
/** The game needs a moment until its attacks hold the last one. */
const afterAttacksSeconds = 15;
const known = ({ playerId }: TargetModel) => playerId ?? 0;

const textOf = writtenOnce(TargetModel);

/** Other players whom the player keeps for attacking. */
export class TargetsProvider {
  /** In the order that the player chose. A change gives another record and another list. */
  targets: readonly TargetModel[] = [];
  isLoaded = false;
  /** While all are refreshed. */
  updatingAll: RefreshRun | null = null;
  /** While many are added. */
  importing: RefreshRun | null = null;
  readonly choices = new TargetChoices();
  readonly refresh = new PacedRefresh();
  /** Changes wait for it. */
  readonly loaded: Promise<void>;
  private _import: Promise<RefreshRun | ApiError> | null = null;
  /** Who was asked about before a wipe doesn't come after it. */
  private _wipes = 0;
  private readonly _writer = new LateWriter("targets", () => prefs.setTargetsList(this.targets.map(textOf)));

  constructor() {
    makeAutoObservable<this, "_writer" | "_import" | "_wipes">(
      this,
      {
        targets: observableRef,
        updatingAll: observableRef,
        importing: observableRef,
        choices: false,
        refresh: false,
        loaded: false,
        _import: false,
        _wipes: false,
        _writer: false,
      },
      { autoBind: true },
    );
    this.loaded = this._load();
  }

  targetOf(playerId: number): TargetModel | undefined {
    return this.targets.find((target) => target.playerId === playerId);
  }

  /** Of the last fight; before the first one, what the battle-score service says if the player prefers it. -1: unknown. */
  getEffectiveFairFight(target: TargetModel): number {
    if (target.fairFight !== -1 || !find("SettingsProvider")?.preferFFScouterOverEstimated) return target.fairFight;
    return find("FFScouterCacheController")?.get(known(target))?.fairFight ?? -1;
  }

  /** Whom the player's filters and search leave in the list. */
  shown(nowSeconds: number): readonly TargetModel[] {
    const { filters, colorFilterOut, filterText } = this.choices;
    const text = filterText.toUpperCase();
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

  async addTarget(attacks: Attacks, targetId: string, options: AddOptions = {}): Promise<AddTargetResult> {
    const { notes = "", notesColor = "", replaces = false } = options;
    const failed = (reason: string | ApiError): AddTargetResult =>
      reason instanceof ApiError
        ? { success: false, errorReason: reason.zendraErrorDetails, error: reason }
        : { success: false, errorReason: reason, error: null };
    if (!isPlayerId(targetId)) return failed(`${targetId} is not a valid ID!`);
    const id = Number(targetId);
    const isTwice = () => !replaces && this.targetOf(id) !== undefined;
    const wipes = this._wipes;
    await this.loaded;
    if (isTwice()) return failed("Target already exists!");
    if (attacks instanceof ApiError) return failed(attacks);
    const fresh = await ApiCallsV1.getTarget(targetId);
    if (fresh instanceof ApiError) return failed(fresh);
    if (fresh.playerId !== id) return failed("the game sent another player");
    if (wipes !== this._wipes) return failed("You have wiped your targets meanwhile");
    // Meanwhile they may have come in on another way.
    if (isTwice()) return failed("Target already exists!");
    const name = fresh.name ?? "";
    try {
      if (notes !== "")
        await the("PlayerNotesController").setPlayerNote(targetId, notes, notesColor, { playerName: name });
      const before = this.targetOf(id);
      const target = completed(fresh, attacks, before);
      this._set(before ? this.targets.with(this.targets.indexOf(before), target) : [...this.targets, target]);
      this._askForScores([id]);
      await this.sortTargets(this.choices.currentSort);
    } catch (error) {
      return failed(errorText(error));
    }
    return { success: true, targetId, targetName: name };
  }

  /**
   * Adds many; whoever is in the list already is fetched anew. With `replacesAll` those who were there before and aren't
   * among them go at the end, unless nobody came. The error: the game tells nothing now, and all is as it was. One at a
   * time: who asks meanwhile waits for the same.
   */
  importTargets(newcomers: readonly Newcomer[], replacesAll = false): Promise<RefreshRun | ApiError> {
    this._import ??= this._importTargets(newcomers, replacesAll).finally(() => {
      this._import = null;
    });
    return this._import;
  }

  private async _importTargets(newcomers: readonly Newcomer[], replacesAll: boolean): Promise<RefreshRun | ApiError> {
    await this.loaded;
    const wipes = this._wipes;
    const attacks = await this.getAttacks();
    if (attacks instanceof ApiError) return attacks;
    const byId = new Map(newcomers.map((one) => [one.id, one]));
    const before = new Set(this.targets.map(known));
    const add: RefreshOne = async (id) => {
      const { notes, notesColor } = byId.get(id)!;
      const added = await this.addTarget(attacks, String(id), { notes, notesColor, replaces: true });
      return added.success ? null : (added.error ?? new ApiError({ kuvoErrorDetails: added.errorReason }));
    };
    const run = this.refresh.all([...byId.keys()], add, { ...paceOf(byId.size, unpaced.imports), isOwn: true });
    if (wipes !== this._wipes) run.stop();
    runInAction(() => {
      this.importing = run;
    });
    await run.finished;
    runInAction(() => {
      this.importing = null;
    });
    if (replacesAll && !run.isStopped && run.updated > 0) {
      this._set(this.targets.filter((target) => byId.has(known(target)) || !before.has(known(target))));
      await this._writer.now();
    }
    return run;
  }

  /** Takes a target back as it was. */
  async putBack(target: TargetModel) {
    await this.loaded;
    if (this.targetOf(known(target))) return;
    this._set([...this.targets, target]);
    await this.sortTargets(this.choices.currentSort);
  }

  async deleteTargetById(targetId: string) {
    await this.loaded;
    this._set(this.targets.filter(({ playerId }) => String(playerId) !== targetId));
    await this._writer.now();
  }

  /** Ends what runs. */
  stop() {
    this.updatingAll?.stop();
    this.importing?.stop();
  }

  /** How they went is each player's own; the targets stay. */
  async forgetFights() {
    await this.loaded;
    this._set(this.targets.map((target) => ({ ...target, ...noFights })));
    await this._writer.now();
  }

  async wipeAllTargets() {
    await this.loaded;
    this._wipes++;
    this.stop();
    this._set([]);
    await this._writer.now();
  }

  async sortTargets(sort: TargetSortType | null) {
    await this.loaded;
    runInAction(() => {
      const order = sort ?? "nameAsc";
      this.choices.setCurrentSort(order);
      this.targets = sortTargets(this.targets, order, this._orderBy());
    });
    await this._writer.now();
  }

  async updateTarget(playerId: number): Promise<boolean> {
    this._askForScores([playerId]);
    return this.refresh.one(playerId, this._refresh());
  }

  /** One run at a time. It sorts the list anew when all went well. */
  async updateAllTargets(): Promise<RefreshRun> {
    await this.loaded;
    if (this.updatingAll) return this.updatingAll;
    const ids = this.targets.map(known);
    const run = this.refresh.all(ids, this._refresh(), paceOf(ids.length, unpaced.all));
    runInAction(() => {
      this.updatingAll = run;
    });
    this._askForScores(ids);
    await run.finished;
    runInAction(() => {
      this.updatingAll = null;
    });
    if (run.failed === 0 && run.updated > 0) await this.sortTargets(this.choices.currentSort);
    return run;
  }

  /** After a series of attacks in the browser, which may clear its list of ids right away. */
  async updateTargetsAfterAttacks(targetIds: readonly string[]) {
    const attacked = new Set(targetIds.map(Number));
    await pause(afterAttacksSeconds);
    await this.loaded;
    const ids = this.targets.map(known).filter((id) => attacked.has(id));
    if (ids.length === 0) return;
    this._askForScores(ids);
    await this.refresh.all(ids, this._refresh(), paceOf(attacked.size, unpaced.afterAttacks)).finished;
  }

  /** The stored form of the list as an online backup holds it. What can't be read in it leaves the list as it is. */
  async restoreTargetsFromServerSave(texts: readonly string[], wipe: boolean) {
    const restored = await readableOf("targets_backup_unreadable", texts, readTarget);
    if (restored.length === 0) return;
    await this.loaded;
    const kept = wipe ? [] : this.targets;
    const fresh = eachOnce([...kept, ...restored]).slice(kept.length);
    this._set([...kept, ...fresh]);
    for (const { playerId, noteBackup, colorBackup, name } of fresh) {
      if (noteBackup)
        await the("PlayerNotesController").setPlayerNote(String(playerId), noteBackup, colorBackup, {
          playerName: name ?? "",
        });
    }
    if (this.choices.currentSort) await this.sortTargets(this.choices.currentSort);
    else await this._writer.now();
  }

  /** The list as a text for the player to keep. An online backup carries the notes from now on, too. */
  exportTargets(): string {
    this._set(
      this.targets.map((target) => {
        const { note: noteBackup = "", color: colorBackup = "" } = noteOf(target) ?? {};
        return { ...target, noteBackup, colorBackup };
      }),
    );
    unawaited(this._writer.now(), "targets");
    return writeBackup(
      this.targets.map(({ playerId: id, noteBackup: notes, colorBackup }) => ({
        id,
        notes,
        notesColor: colorBackup ?? "",
      })),
    );
  }

  /** Another list's view of the targets, such as the game's own: `merge` gives the new list from the present one. */
  async replaceAll(merge: (targets: readonly TargetModel[]) => TargetModel[]) {
    await this.loaded;
    this._set(eachOnce(merge(this.targets)));
    this._askForScores(this.targets.map(known));
    await this.sortTargets(this.choices.currentSort);
  }

  private _orderBy(): OrderBy {
    const { hospitalOkayAtTop: okayAtTop, secondarySortForOkay: okayOrder } = this.choices;
    return { noteOf, fairFightOf: this.getEffectiveFairFight, okayAtTop, okayOrder };
  }

  /**
   * Own attacks are asked for once for all of a run. The answer goes to wherever the target stands by then; one that was
   * removed stays removed.
   */
  private _refresh(): RefreshOne {
    const asked = this.getAttacks();
    return async (playerId) => {
      const [fresh, attacks] = await Promise.all([ApiCallsV1.getTarget(String(playerId)), asked]);
      if (fresh instanceof ApiError) return fresh;
      if (fresh.playerId !== playerId) return new ApiError({ errorId: 101 });
      runInAction(() => {
        const place = this.targets.findIndex((target) => target.playerId === playerId);
        if (place < 0) return;
        this._set(this.targets.with(place, completed(fresh, attacks, this.targets[place])));
        this._writer.later();
      });
      return null;
    };
  }

  private _askForScores(playerIds: number[]) {
    if (!find("SettingsProvider")?.preferFFScouterOverEstimated) return;
    unawaited(async () => {
      const news = await find("FFScouterCacheController")?.ensureFresh(playerIds);
      if (news && this._isByFairFight) await this.sortTargets(this.choices.currentSort);
    }, "battle scores of targets");
  }
  /** Before the first fight that goes by scores, which may come later than the list. */
  private get _isByFairFight(): boolean {
    const { currentSort, secondarySortForOkay } = this.choices;
    const sort = currentSort && isHospitalSort(currentSort) ? secondarySortForOkay : currentSort;
    return sort === "ffAsc" || sort === "ffDes";
  }

  private _set(targets: readonly TargetModel[]) {
    this.targets = targets;
  }

  private async _load() {
    const texts = await prefs.getTargetsList();
    const targets = eachOnce(await readableOf("targets_unreadable", texts, readTarget));
    await this.choices.loaded;
    await find("PlayerNotesController")?.loaded;
    if (this._isByFairFight) await find("FFScouterCacheController")?.restored;
    runInAction(() => {
      const { currentSort } = this.choices;
      this.targets = currentSort ? sortTargets(targets, currentSort, this._orderBy()) : targets;
      this.isLoaded = true;
    });
    this._askForScores(targets.map(known));
    log(`${targets.length} targets`);
  }
}

const noteOf = ({ playerId }: TargetModel) => find("PlayerNotesController")?.getNoteForPlayer(String(playerId));

/** Nothing for a record that belongs to nobody. */
function readTarget(text: string): TargetModel | undefined {
  const target = targetModelFromJson(text);
  return isPlayerId(String(target.playerId)) ? target : undefined;
}

function eachOnce(targets: readonly TargetModel[]): TargetModel[] {
  const byId = new Map<number, TargetModel>();
  for (const target of targets) if (!byId.has(known(target))) byId.set(known(target), target);
  return [...byId.values()];
}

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
