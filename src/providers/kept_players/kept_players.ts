import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { LateWriter } from "../../services/late_writer.ts";
import { readableOf } from "../../services/stored_list.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { ApiError } from "../api/api_error.ts";
import { noteColorOf } from "../notes/player_note.ts";
import { PacedRefresh, type RefreshOne, type RefreshRun } from "../refresh/paced_refresh.ts";
import { samePlayer } from "../same_player.ts";
import { idsInImport } from "./interrupted_import.ts";

/** What the game has told of somebody, as their record in the list; `before` is what the list has of them by then. */
export type Fresh<P> = (before?: P) => P;
/** Asks the game about one player. */
export type AskAbout<P> = (playerId: number) => Promise<Fresh<P> | ApiError>;

/** Somebody in the list, around an answer of the game. */
export interface Seen<P> {
  before: P;
  now: P;
}

/** What each list has of its own. */
export interface ListKind<P> {
  /** "targets" */
  name: string;
  /** Why nobody is added who is there already. */
  twice: string;
  idOf(player: P): number | null;
  read(text: string): P;
  write(player: P): string;
  stored(): Promise<string[]>;
  store(texts: string[]): Promise<void>;
  /** Begins a refresh of these players: what it needs for all of them is asked for once. */
  refreshing(playerIds: readonly number[]): AskAbout<P>;
  /** A refresh of more than these asks about one a second. */
  mostUnpaced: number;
  /** The list as it first shows. */
  first?(players: readonly P[]): Promise<readonly P[]>;
  /** Its standing order, in which newcomers find their place. Without one they come last. */
  arranged?(players: readonly P[]): readonly P[];
}

export type Added =
  { success: true; id: string; name: string } | { success: false; errorReason: string; error: ApiError | null };

/** Somebody of a backup or another site. */
export interface Newcomer {
  id: number;
  notes: string;
  notesColor: string;
}

export interface AddOptions {
  notes?: string;
  notesColor?: string;
  /** Whoever is in the list already is fetched anew and keeps their place. */
  replaces?: boolean;
  /** Others follow at once: the list needn't be written for each. */
  isOneOfMany?: boolean;
  /** By the player, before the game has told who it is: nobody is added. */
  cancelled?: AbortSignal;
}

interface ImportOptions {
  /** Those who were there before and aren't among them go at the end, unless nobody came. */
  replacesAll?: boolean;
  /** Whoever is in the list already stays as they are. */
  keepsKnown?: boolean;
}

/** From so many on, one a second: the game counts the calls of a minute. */
const mostUnpacedImports = 60;
const paceOf = (count: number, most: number) => ({ everyMs: count > most ? 1000 : 0 });

const refused = (reason: string | ApiError): Added =>
  reason instanceof ApiError
    ? { success: false, errorReason: reason.zendraErrorDetails, error: reason }
    : { success: false, errorReason: reason, error: null };

/** Other players whom the player keeps, for whatever reason. Each is there once. */
export class KeptPlayers<P extends { name: string | null }> {
  /** A change gives another record and another list. */
  players: readonly P[] = [];
  isLoaded = false;
  /** So many of those that were stored can't be read: they lie in a file of their own, and the list is without them. */
  unreadable = 0;
  /** While all are refreshed. */
  updatingAll: RefreshRun | null = null;
  /** While many are added. */
  importing: RefreshRun | null = null;
  readonly refresh = new PacedRefresh();
  /** Changes wait for it. */
  readonly loaded: Promise<void>;
  private readonly _kind: ListKind<P>;
  private _import: Promise<RefreshRun | ApiError> | null = null;
  /** Who was asked about before a wipe doesn't come after it. */
  private _wipes = 0;
  private readonly _writer: LateWriter;

  constructor(kind: ListKind<P>) {
    this._kind = kind;
    this._writer = new LateWriter(kind.name, () => kind.store(this.players.map(kind.write)));
    makeAutoObservable<this, "_kind" | "_writer" | "_import" | "_wipes">(
      this,
      {
        players: observableRef,
        updatingAll: observableRef,
        importing: observableRef,
        refresh: false,
        loaded: false,
        _kind: false,
        _import: false,
        _wipes: false,
        _writer: false,
      },
      { autoBind: true },
    );
    this.loaded = this._load();
  }

  get name(): string {
    return this._kind.name;
  }

  idOf(player: P): number {
    return this._kind.idOf(player) ?? 0;
  }
  get(playerId: number): P | undefined {
    return this.players.find((player) => this._kind.idOf(player) === playerId);
  }

  async add(playerId: string, ask: AskAbout<P>, options: AddOptions = {}): Promise<Added> {
    const { notes = "", notesColor = "", replaces = false, isOneOfMany = false, cancelled } = options;
    if (!isPlayerId(playerId)) return refused(`${playerId} is not a valid ID!`);
    const id = Number(playerId);
    const isTwice = () => !replaces && this.get(id) !== undefined;
    const wipes = this._wipes;
    await this.loaded;
    if (isTwice()) return refused(this._kind.twice);
    const fresh = await this._ask(id, ask);
    cancelled?.throwIfAborted();
    if (fresh instanceof ApiError) return refused(fresh);
    if (wipes !== this._wipes) return refused(`You have wiped your ${this._kind.name} meanwhile`);
    // Meanwhile they may have come in on another way.
    if (isTwice()) return refused(this._kind.twice);
    const name = fresh().name ?? "";
    try {
      // A colour alone takes no words away.
      const isColored = noteColorOf(notesColor) && !find("PlayerNotesController")?.getNoteForPlayer(playerId)?.note;
      if (notes !== "" || isColored)
        await the("PlayerNotesController").setPlayerNote(playerId, notes, notesColor, { playerName: name });
      const before = this.get(id);
      const player = fresh(before);
      const players = before ? this.players.with(this.players.indexOf(before), player) : [...this.players, player];
      this._set(this._arranged(players));
      if (isOneOfMany) this._writer.later();
      else await this.save();
    } catch (error) {
      return refused(errorText(error));
    }
    return { success: true, id: playerId, name };
  }

  /**
   * Adds many; whoever is in the list already is fetched anew. `begin` says how to ask about them, or that the game tells
   * nothing now: then all is as it was. One import at a time: who asks meanwhile waits for the same.
   */
  importAll(
    newcomers: readonly Newcomer[],
    begin: () => Promise<AskAbout<P> | ApiError>,
    options: ImportOptions = {},
  ): Promise<RefreshRun | ApiError> {
    const ids = newcomers.map(({ id }) => String(id));
    const run = () => this._importAll(newcomers, begin, options);
    this._import ??= idsInImport(this.name)
      .until(ids, run)
      .finally(() => {
        this._import = null;
      });
    return this._import;
  }

  /** Takes somebody back as they were. */
  async putBack(player: P, place = this.players.length) {
    await this.loaded;
    if (this.get(this.idOf(player))) return;
    this._set(this._arranged(this.players.toSpliced(place, 0, player)));
    await this.save();
  }

  remove(playerId: number): Promise<void> {
    return this.change((players) => players.filter((player) => this.idOf(player) !== playerId));
  }

  async wipe() {
    await this.loaded;
    this._wipes++;
    this.stop();
    await this.change(() => []);
  }

  /** Gives the new list from the present one. */
  async change(to: (players: readonly P[]) => readonly P[]) {
    await this.loaded;
    this._set(this._eachOnce(to(this.players)));
    await this.save();
  }

  /** Puts all into the list's order anew. */
  async arrange() {
    await this.loaded;
    this._set(this._arranged(this.players));
    await this.save();
  }

  /** Ends what runs. */
  stop() {
    this.updatingAll?.stop();
    this.importing?.stop();
  }

  /**
   * Asks the game once. The answer goes to wherever the player stands by then, and it is told what they were before; null:
   * they were removed meanwhile.
   */
  async look(playerId: number, ask = this._kind.refreshing([playerId])): Promise<Seen<P> | ApiError | null> {
    const fresh = await this._ask(playerId, ask);
    if (fresh instanceof ApiError) return fresh;
    const before = this.get(playerId);
    if (!before) return null;
    const now = fresh(before);
    this._set(this.players.with(this.players.indexOf(before), now));
    this._writer.later();
    return { before, now };
  }

  update(playerId: number): Promise<boolean> {
    return this.refresh.one(playerId, this._refreshing([playerId]));
  }

  /** One run at a time. It puts the list in order when all went well. */
  async updateAll(): Promise<RefreshRun> {
    await this.loaded;
    if (this.updatingAll) return this.updatingAll;
    const run = this.updateSome(this.players.map(this.idOf), this._kind.mostUnpaced);
    runInAction(() => {
      this.updatingAll = run;
    });
    await run.finished;
    runInAction(() => {
      this.updatingAll = null;
    });
    if (run.failed === 0 && run.updated > 0) await this.arrange();
    return run;
  }

  updateSome(playerIds: readonly number[], mostUnpaced: number): RefreshRun {
    return this.refresh.all(playerIds, this._refreshing(playerIds), paceOf(playerIds.length, mostUnpaced));
  }

  save(): Promise<void> {
    return this._writer.now();
  }

  /** Stored records. What can't be read, or belongs to nobody, is kept in a file of this name. */
  async read(texts: readonly string[], unreadable: string): Promise<P[]> {
    return this._eachOnce(await this._readable(texts, unreadable));
  }
  private _readable(texts: readonly string[], unreadable: string): Promise<P[]> {
    const read = (text: string) => {
      const player = this._kind.read(text);
      return isPlayerId(String(this._kind.idOf(player))) ? player : undefined;
    };
    return readableOf(unreadable, texts, read);
  }

  private async _importAll(
    newcomers: readonly Newcomer[],
    begin: () => Promise<AskAbout<P> | ApiError>,
    { replacesAll = false, keepsKnown = false }: ImportOptions,
  ): Promise<RefreshRun | ApiError> {
    await this.loaded;
    const wipes = this._wipes;
    const isSame = samePlayer();
    const ask = await begin();
    if (ask instanceof ApiError) return ask;
    const before = new Set(this.players.map(this.idOf));
    const byId = new Map(newcomers.map((one) => [one.id, one]));
    const ids = [...byId.keys()].filter((id) => !keepsKnown || !before.has(id));
    const noteOf = (id: number) => {
      const { notes, notesColor } = byId.get(id)!;
      // What the player has written since about somebody in the list goes only with the list.
      const stays = !replacesAll && before.has(id) && find("PlayerNotesController")?.getNoteForPlayer(String(id));
      return stays ? {} : { notes, notesColor };
    };
    const add: RefreshOne = async (id) => {
      const added = await this.add(String(id), ask, { ...noteOf(id), replaces: true, isOneOfMany: true });
      return added.success ? null : (added.error ?? new ApiError({ zendraErrorDetails: added.errorReason }));
    };
    const run = this.refresh.all(ids, add, { ...paceOf(ids.length, mostUnpacedImports), isOwn: true });
    // The next player's key asks about nobody whom the former one wanted.
    if (wipes !== this._wipes || !isSame()) run.stop();
    runInAction(() => {
      this.importing = run;
    });
    await run.finished;
    runInAction(() => {
      this.importing = null;
    });
    if (replacesAll && !run.isStopped && run.updated > 0)
      this._set(this.players.filter((player) => byId.has(this.idOf(player)) || !before.has(this.idOf(player))));
    await this.save();
    return run;
  }

  private _refreshing(playerIds: readonly number[]): RefreshOne {
    const ask = this._kind.refreshing(playerIds);
    return async (playerId) => {
      const seen = await this.look(playerId, ask);
      return seen instanceof ApiError ? seen : null;
    };
  }

  private async _ask(playerId: number, ask: AskAbout<P>): Promise<Fresh<P> | ApiError> {
    const fresh = await ask(playerId);
    if (fresh instanceof ApiError || this.idOf(fresh()) === playerId) return fresh;
    return new ApiError({ zendraErrorDetails: "the game sent another player" });
  }

  private _arranged(players: readonly P[]): readonly P[] {
    return this._kind.arranged?.(players) ?? players;
  }

  private _eachOnce(players: readonly P[]): P[] {
    const byId = new Map<number, P>();
    for (const player of players) if (!byId.has(this.idOf(player))) byId.set(this.idOf(player), player);
    return [...byId.values()];
  }

  private _set(players: readonly P[]) {
    this.players = players;
  }

  private async _load() {
    const { name, stored, first } = this._kind;
    const texts = await stored();
    const readable = await this._readable(texts, `${name}_unreadable`);
    const read = this._eachOnce(readable);
    // They may still have to be taken out of these very records.
    await find("PlayerNotesController")?.loaded;
    const players = first ? await first(read) : read;
    runInAction(() => {
      this.players = players;
      this.unreadable = texts.length - readable.length;
      this.isLoaded = true;
    });
    log(`${players.length} ${name}`);
  }
}
