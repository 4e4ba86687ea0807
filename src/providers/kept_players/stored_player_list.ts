import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { ListSaver } from "../../services/list_saver.ts";
import { readEntriesSavingUnreadable } from "../../services/stored_list.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { ApiError } from "../api/api_error.ts";
import { PlayerRefresher, type RefreshPlayerFunction, type RefreshRun } from "../refresh/player_refresher.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import { storeIdsUntilImported } from "./interrupted_import.ts";

/**
 * Creates a player's record for the list from a response of the game. `previousRecord` is the record that the list has
 * at that time.
 */
export type CreateFromPreviousRecord<P> = (previousRecord?: P) => P;
/** Fetches one player from the game. Returns the function that creates the player's record from the response. */
export type PlayerFetcher<P> = (playerId: number) => Promise<CreateFromPreviousRecord<P> | ApiError>;

/** A player's record before and after it was fetched. */
export interface PlayerRecordBeforeAndAfter<P> {
  previousRecord: P;
  newRecord: P;
}

/** Defines what differs between the lists: their records, requests and order. */
export interface StoredPlayerListOptions<P> {
  /** Name of the list, such as "targets". */
  name: string;
  /** Error text for adding a player who is already in the list. */
  alreadyAddedError: string;
  getId(player: P): number | null;
  parseRecord(text: string): P;
  writeRecord(player: P): string;
  loadRecordTexts(): Promise<string[]>;
  saveRecordTexts(texts: string[]): Promise<void>;
  /**
   * Returns the function that fetches each of these players. Data that all of them need is requested once, for all
   * players together.
   */
  createPlayerFetcher(playerIds: readonly number[]): PlayerFetcher<P>;
  /** A refresh of more players than this sends one request per second. */
  maxPlayersWithoutPacing: number;
  /** Changes the loaded list before it is shown for the first time. */
  prepareLoadedPlayers?(players: readonly P[]): Promise<readonly P[]>;
  /** Sorts a list with a fixed order. Lists without this function add new players at the end. */
  sortPlayersByFixedOrder?(players: readonly P[]): readonly P[];
}

export type AddPlayerResult =
  { success: true; id: string; name: string } | { success: false; errorReason: string; error: ApiError | null };

/** A player from a backup or another website who is to be added. */
export interface ImportedPlayer {
  id: number;
  notes: string;
  notesColor: string;
}

export interface AddPlayerOptions {
  /** Text of a note, which is only stored if the user has no note on this player yet. */
  notes?: string;
  notesColor?: string;
  /** Whether a player who is already in the list is fetched again. They keep their place. */
  refetchesExistingPlayer?: boolean;
  /** Whether more players are added right afterwards. The list is then stored later, not after each player. */
  hasMorePlayersToAdd?: boolean;
}

interface ImportPlayersOptions {
  /**
   * Whether players who aren't imported are removed from the list at the end. If no player could be imported, nobody is
   * removed.
   */
  replacesWholeList?: boolean;
  /** Whether players who are already in the list stay unchanged. */
  skipsExistingPlayers?: boolean;
}

/** An import of more players than this sends one request per second, as the game limits the calls per minute. */
const maxImportedPlayersWithoutPacing = 60;
const getPacingOptions = (count: number, maxPlayersWithoutPacing: number) => ({
  intervalMs: count > maxPlayersWithoutPacing ? 1000 : 0,
});

const createAddFailure = (reason: string | ApiError): AddPlayerResult =>
  reason instanceof ApiError
    ? { success: false, errorReason: reason.zendraErrorDetails, error: reason }
    : { success: false, errorReason: reason, error: null };

/**
 * A stored list of other players, such as targets, friends or stakeouts. Loads, adds, imports, refreshes, restores and
 * stores the players, and contains each only once. A feature creates its list with a `StoredPlayerListOptions`, which
 * says what the records are and how they are fetched; `FriendsProvider` is an example. The widgets that all lists share
 * are in `src/widgets/kept_players/`: the dialog to add a player, the text backup and "Refresh all".
 */
export class StoredPlayerList<P extends { name: string | null }> {
  /** All players. Every change creates a new array and new records. */
  players: readonly P[] = [];
  isLoaded = false;
  /** Number of stored players who can't be read. They are moved to a separate file and missing in the list. */
  unreadableCount = 0;
  /** The running refresh of all players. */
  runningRefreshProgress: RefreshRun | null = null;
  /** The running import. */
  runningImportProgress: RefreshRun | null = null;
  readonly playerRefresher = new PlayerRefresher();
  /** Resolves once the stored list is loaded. Changes wait for this. */
  readonly whenLoaded: Promise<void>;
  readonly #options: StoredPlayerListOptions<P>;
  /** Result that every caller of a running import gets. Null: no import is running. */
  #runningImportResultPromise: Promise<RefreshRun | ApiError> | null = null;
  /** Number of times that the list was wiped. A player who was requested before a wipe isn't added after it. */
  #wipeCount = 0;
  readonly #listSaver: ListSaver;

  constructor(options: StoredPlayerListOptions<P>) {
    this.#options = options;
    this.#listSaver = new ListSaver(options.name, () => options.saveRecordTexts(this.players.map(options.writeRecord)));
    makeAutoObservable(
      this,
      {
        players: observableRef,
        runningRefreshProgress: observableRef,
        runningImportProgress: observableRef,
        playerRefresher: false,
        whenLoaded: false,
      },
      { autoBind: true },
    );
    this.whenLoaded = this._load();
  }

  get name(): string {
    return this.#options.name;
  }

  getId(player: P): number {
    return this.#options.getId(player) ?? 0;
  }
  getPlayer(playerId: number): P | undefined {
    return this.players.find((player) => this.#options.getId(player) === playerId);
  }

  async addPlayer(
    playerId: string,
    fetchPlayer: PlayerFetcher<P>,
    options: AddPlayerOptions = {},
  ): Promise<AddPlayerResult> {
    const { notes = "", notesColor = "", refetchesExistingPlayer = false, hasMorePlayersToAdd = false } = options;
    if (!isPlayerId(playerId)) return createAddFailure(`${playerId} is not a valid ID!`);
    const id = Number(playerId);
    const isRejectedDuplicate = () => !refetchesExistingPlayer && this.getPlayer(id) !== undefined;
    const wipeCountAtStart = this.#wipeCount;
    await this.whenLoaded;
    if (isRejectedDuplicate()) return createAddFailure(this.#options.alreadyAddedError);
    const createRecord = await this._fetchRecordFactoryAndCheckId(id, fetchPlayer);
    if (createRecord instanceof ApiError) return createAddFailure(createRecord);
    if (wipeCountAtStart !== this.#wipeCount)
      return createAddFailure(`You have wiped your ${this.#options.name} meanwhile`);
    // Checks again, as the player may have been added in another way during the request.
    if (isRejectedDuplicate()) return createAddFailure(this.#options.alreadyAddedError);
    const name = createRecord().name ?? "";
    try {
      // Adds the note only if the user has none on this player, because all lists share the notes.
      if (notes !== "" || notesColor !== "")
        await the("PlayerNotesController").addMissingNotes([
          { playerId, note: notes, color: notesColor, playerName: name },
        ]);
      const previousRecord = this.getPlayer(id);
      const player = createRecord(previousRecord);
      const players = previousRecord
        ? this.players.with(this.players.indexOf(previousRecord), player)
        : [...this.players, player];
      this._setPlayersInMemory(this._sortIfKeptSorted(players));
      if (hasMorePlayersToAdd) this.#listSaver.saveLater();
      else await this.saveList();
    } catch (error) {
      return createAddFailure(errorText(error));
    }
    return { success: true, id: playerId, name };
  }

  /**
   * Adds many players; those already in the list are fetched again. `createPlayerFetcher` returns the function that
   * fetches a player, or an error, which leaves the list unchanged. Only one import runs at a time: a second call
   * returns the running one's result.
   */
  importOrJoinRunningImport(
    importedPlayers: readonly ImportedPlayer[],
    createPlayerFetcher: () => Promise<PlayerFetcher<P> | ApiError>,
    options: ImportPlayersOptions = {},
  ): Promise<RefreshRun | ApiError> {
    const ids = importedPlayers.map(({ id }) => String(id));
    this.#runningImportResultPromise ??= storeIdsUntilImported(
      this.name,
      ids,
      this._runImport(importedPlayers, createPlayerFetcher, options),
    ).finally(() => {
      this.#runningImportResultPromise = null;
    });
    return this.#runningImportResultPromise;
  }

  /** Puts a removed player back into the list with the same record. */
  async restorePlayer(player: P, index = this.players.length) {
    await this.whenLoaded;
    if (this.getPlayer(this.getId(player))) return;
    this._setPlayersInMemory(this._sortIfKeptSorted(this.players.toSpliced(index, 0, player)));
    await this.saveList();
  }

  removePlayer(playerId: number): Promise<void> {
    return this.changeList((players) => players.filter((player) => this.getId(player) !== playerId));
  }

  async wipeList() {
    await this.whenLoaded;
    this.#wipeCount++;
    this.stopRefreshAndImport();
    await this.changeList(() => []);
  }

  /** Replaces the list by the result of `getNewList`, which receives the current list. */
  async changeList(getNewList: (players: readonly P[]) => readonly P[]) {
    await this.whenLoaded;
    this._setPlayersInMemory(this._removeDuplicates(getNewList(this.players)));
    await this.saveList();
  }

  /** Sorts the whole list again, if it has a fixed order. */
  async sortListIfKeptSorted() {
    await this.whenLoaded;
    this._setPlayersInMemory(this._sortIfKeptSorted(this.players));
    await this.saveList();
  }

  /** Stops a running refresh or import. */
  stopRefreshAndImport() {
    this.runningRefreshProgress?.stop();
    this.runningImportProgress?.stop();
  }

  /**
   * Fetches a player once and updates their record, wherever it is in the list by then. Returns both records, or null
   * if the player was removed meanwhile.
   */
  async fetchAndUpdatePlayer(
    playerId: number,
    fetchPlayer = this.#options.createPlayerFetcher([playerId]),
  ): Promise<PlayerRecordBeforeAndAfter<P> | ApiError | null> {
    const createRecord = await this._fetchRecordFactoryAndCheckId(playerId, fetchPlayer);
    if (createRecord instanceof ApiError) return createRecord;
    const previousRecord = this.getPlayer(playerId);
    if (!previousRecord) return null;
    const newRecord = createRecord(previousRecord);
    this._setPlayersInMemory(this.players.with(this.players.indexOf(previousRecord), newRecord));
    this.#listSaver.saveLater();
    return { previousRecord, newRecord };
  }

  refreshPlayer(playerId: number): Promise<boolean> {
    return this.playerRefresher.refreshOne(playerId, this._createRefreshFunction([playerId]));
  }

  /**
   * Refreshes all players, and sorts the list afterwards if all requests succeeded. Only one such refresh runs at a
   * time.
   */
  async refreshAllPlayers(): Promise<RefreshRun> {
    await this.whenLoaded;
    if (this.runningRefreshProgress) return this.runningRefreshProgress;
    const refreshRun = this.refreshPlayers(this.players.map(this.getId), this.#options.maxPlayersWithoutPacing);
    runInAction(() => {
      this.runningRefreshProgress = refreshRun;
    });
    await refreshRun.whenFinished;
    runInAction(() => {
      this.runningRefreshProgress = null;
    });
    if (refreshRun.failedCount === 0 && refreshRun.updatedCount > 0) await this.sortListIfKeptSorted();
    return refreshRun;
  }

  refreshPlayers(playerIds: readonly number[], maxPlayersWithoutPacing: number): RefreshRun {
    return this.playerRefresher.refreshAll(
      playerIds,
      this._createRefreshFunction(playerIds),
      getPacingOptions(playerIds.length, maxPlayersWithoutPacing),
    );
  }

  saveList(): Promise<void> {
    return this.#listSaver.saveNow();
  }

  /**
   * Parses stored records. Unreadable records and those without a player's id are moved to a file with the given name.
   */
  async parsePlayersSavingUnreadable(texts: readonly string[], unreadableFileName: string): Promise<P[]> {
    return this._removeDuplicates(await this._parseReadablePlayers(texts, unreadableFileName));
  }
  private _parseReadablePlayers(texts: readonly string[], unreadableFileName: string): Promise<P[]> {
    const parseReadablePlayer = (text: string) => {
      const player = this.#options.parseRecord(text);
      return isPlayerId(String(this.#options.getId(player))) ? player : undefined;
    };
    return readEntriesSavingUnreadable(unreadableFileName, texts, parseReadablePlayer);
  }

  private async _runImport(
    importedPlayers: readonly ImportedPlayer[],
    createPlayerFetcher: () => Promise<PlayerFetcher<P> | ApiError>,
    { replacesWholeList = false, skipsExistingPlayers = false }: ImportPlayersOptions,
  ): Promise<RefreshRun | ApiError> {
    await this.whenLoaded;
    const wipeCountAtStart = this.#wipeCount;
    const isSamePlayer = createSamePlayerCheck();
    const fetchPlayer = await createPlayerFetcher();
    if (fetchPlayer instanceof ApiError) return fetchPlayer;
    const previousPlayerIds = new Set(this.players.map(this.getId));
    const importedPlayersById = new Map(importedPlayers.map((one) => [one.id, one]));
    const ids = [...importedPlayersById.keys()]
      .filter((id) => !skipsExistingPlayers || !previousPlayerIds.has(id))
      // Starts with the missing players, so that repeating an interrupted import continues it.
      .sort((a, b) => Number(previousPlayerIds.has(a)) - Number(previousPlayerIds.has(b)));
    const addImportedPlayer: RefreshPlayerFunction = async (id) => {
      const { notes, notesColor } = importedPlayersById.get(id)!;
      const addResult = await this.addPlayer(String(id), fetchPlayer, {
        notes,
        notesColor,
        refetchesExistingPlayer: true,
        hasMorePlayersToAdd: true,
      });
      return addResult.success
        ? null
        : (addResult.error ?? new ApiError({ zendraErrorDetails: addResult.errorReason }));
    };
    const importRun = this.playerRefresher.refreshAll(ids, addImportedPlayer, {
      ...getPacingOptions(ids.length, maxImportedPlayersWithoutPacing),
      allowsDuplicateRequests: true,
    });
    // Stops the import if the list was wiped or another player has signed in meanwhile.
    if (wipeCountAtStart !== this.#wipeCount || !isSamePlayer()) importRun.stop();
    runInAction(() => {
      this.runningImportProgress = importRun;
    });
    await importRun.whenFinished;
    runInAction(() => {
      this.runningImportProgress = null;
    });
    if (replacesWholeList && !importRun.isStopped && importRun.updatedCount > 0)
      this._setPlayersInMemory(
        this.players.filter(
          (player) => importedPlayersById.has(this.getId(player)) || !previousPlayerIds.has(this.getId(player)),
        ),
      );
    await this.saveList();
    return importRun;
  }

  private _createRefreshFunction(playerIds: readonly number[]): RefreshPlayerFunction {
    const fetchPlayer = this.#options.createPlayerFetcher(playerIds);
    return async (playerId) => {
      const playerChange = await this.fetchAndUpdatePlayer(playerId, fetchPlayer);
      return playerChange instanceof ApiError ? playerChange : null;
    };
  }

  private async _fetchRecordFactoryAndCheckId(
    playerId: number,
    fetchPlayer: PlayerFetcher<P>,
  ): Promise<CreateFromPreviousRecord<P> | ApiError> {
    const createRecord = await fetchPlayer(playerId);
    if (createRecord instanceof ApiError || this.getId(createRecord()) === playerId) return createRecord;
    return new ApiError({ zendraErrorDetails: "the game sent another player" });
  }

  private _sortIfKeptSorted(players: readonly P[]): readonly P[] {
    return this.#options.sortPlayersByFixedOrder?.(players) ?? players;
  }

  private _removeDuplicates(players: readonly P[]): P[] {
    const playersById = new Map<number, P>();
    for (const player of players) if (!playersById.has(this.getId(player))) playersById.set(this.getId(player), player);
    return [...playersById.values()];
  }

  private _setPlayersInMemory(players: readonly P[]) {
    this.players = players;
  }

  private async _load() {
    const { name, loadRecordTexts, prepareLoadedPlayers } = this.#options;
    const texts = await loadRecordTexts();
    const readablePlayers = await this._parseReadablePlayers(texts, `${name}_unreadable`);
    const uniquePlayers = this._removeDuplicates(readablePlayers);
    // Waits for the notes, because an older version stored them in the players' records. `PlayerNotesController` copies
    // them from there when it loads, so this list must not change the records earlier.
    await find("PlayerNotesController")?.whenLoaded;
    const players = prepareLoadedPlayers ? await prepareLoadedPlayers(uniquePlayers) : uniquePlayers;
    runInAction(() => {
      this.players = players;
      this.unreadableCount = texts.length - readablePlayers.length;
      this.isLoaded = true;
    });
    log(`${players.length} ${name}`);
  }
}
