import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import { createItems, type Item } from "./catalogue.ts";
import { createNpcs, createNthSimulatedPlayer, createPlayersAndFactions } from "./population.ts";
import type { LocalGameState, Player } from "./state.ts";
import type { InitialValueGetters } from "./subject.ts";
import type { ChatMessage } from "./subjects/chat.ts";
import { subjectList } from "./subjects/subjects.ts";

export type GameClock = typeof clock;

/** Stored worlds with another version are ignored. New fields don't need a new version, see `InitialValueGetters`. */
const stateVersion = 1;

/** Names under which earlier versions saved fields of the world, its factions and players, by today's name. */
const formerFieldNames: Partial<Record<PropertyKey, string>> = {
  crimeCount: "crimes",
  earlierCourseIds: "courses",
  freedInmateTermEnds: "freed",
  hasNewCrimeSystem: "newCrimes",
  lastActionAt: "seen",
  latestCourse: "course",
  latestForeignPurchases: "souvenirs",
  marriedAt: "wedded",
  ownedPropertyKind: "home",
  pieceIdChangeCounts: "newIds",
  priceSiteBehavior: "traders",
  rentedProperty: "rents",
  sharePurchases: "shares",
  storedStatusCauses: "plight",
  w3bReceiptLines: "priceLists",
  warStartsByPair: "thirdWars",
};

function addOrMigrateFields<Owner extends object>(
  owner: Owner,
  firstValues: InitialValueGetters<Owner> = {},
  world: World,
) {
  for (const field of Object.keys(firstValues) as (keyof Owner)[]) {
    if (field in owner) continue;
    const formerField = (formerFieldNames[field] ?? field) as keyof Owner;
    const value = formerField in owner ? owner[formerField] : firstValues[field]!(owner, world);
    delete owner[formerField];
    owner[field] = value;
  }
}

/** The local game's state. Everything that changes with time is calculated from the clock, so no timer is needed. */
export class World {
  readonly clock: GameClock;
  items: readonly Item[];
  readonly subjectList = subjectList;
  state!: LocalGameState;
  /** Selections, separated by commas, that API version 2 returns in the old format if the request names no format. */
  legacyFormatApiSelectionsCsv = "";
  /** Called after each chat message, to notify the recipients' devices. */
  onChatMessage: ((line: ChatMessage) => void) | undefined;
  private readonly _filePath: string;

  constructor(options: { clock: GameClock; file: string; items?: number }) {
    this.clock = options.clock;
    this.items = createItems(options.items);
    this._filePath = options.file;
    const savedState = this._readSavedState();
    if (savedState?.clockOffset) this.clock.setOffset(savedState.clockOffset);
    this._migrateSetAndSaveState(savedState ?? this._createInitialWorldState());
  }

  private _readSavedState(): LocalGameState | null {
    try {
      const savedState = JSON.parse(readFileSync(this._filePath, "utf8")) as LocalGameState;
      return savedState.version === stateVersion ? savedState : null;
    } catch {
      // Returns null without a readable file, so that a new world is created.
      return null;
    }
  }

  private _createInitialWorldState(): LocalGameState {
    const constantFields = {
      version: stateVersion,
      born: this.nowSeconds(),
      clockOffset: 0,
      port: 0,
      nextId: 5_000_000,
      sessions: {},
    };
    return { ...constantFields, ...createPlayersAndFactions() } as LocalGameState;
  }
  private _migrateSetAndSaveState(state: LocalGameState) {
    this.state = state;
    // Adds the non-player characters to worlds that earlier versions saved without them.
    state.bosses ??= createNpcs() as Player[];
    for (const { initialFactionValueGetters } of subjectList)
      for (const one of state.factions) addOrMigrateFields(one, initialFactionValueGetters, this);
    for (const { initialPlayerValueGetters } of subjectList) {
      for (const one of [...state.players, ...state.bosses]) addOrMigrateFields(one, initialPlayerValueGetters, this);
    }
    for (const subject of subjectList) addOrMigrateFields(state, subject.initialLocalGameValueGetters, this);
    this.save();
  }

  /** Saves the world. Must be called after every change. */
  save() {
    this.state.clockOffset = this.clock.offsetMs;
    try {
      mkdirSync(dirname(this._filePath), { recursive: true, mode: 0o700 });
      writeFileSync(`${this._filePath}.new`, JSON.stringify(this.state), { mode: 0o600 });
      renameSync(`${this._filePath}.new`, this._filePath);
    } catch (error) {
      // Continues after an error such as a full disk. The next change saves everything.
      log(`The local game can't be saved: ${errorText(error)}`, "sandbox");
    }
  }
  reset() {
    this._migrateSetAndSaveState({ ...this._createInitialWorldState(), port: this.state.port });
  }

  setCatalogueSize(count: number) {
    this.items = createItems(count);
  }
  /** Adds players until the world has this many. */
  ensurePlayerCount(count: number) {
    const { players } = this.state;
    while (players.length < count) {
      const newPlayer = createNthSimulatedPlayer(players.length + 1) as Player;
      players.push(newPlayer);
      for (const { initialPlayerValueGetters } of subjectList)
        addOrMigrateFields(newPlayer, initialPlayerValueGetters, this);
    }
  }

  nowSeconds() {
    return this.clock.getEpochSeconds();
  }
  createId() {
    return this.state.nextId++;
  }

  getPlayer(id: number) {
    const { players, bosses } = this.state;
    return players.find((player) => player.id === id) ?? bosses.find((boss) => boss.id === id);
  }
  isLootBoss(player: Player) {
    return this.state.bosses.includes(player);
  }
  getPlayerByKey(key: string) {
    return key ? this.state.players.find((player) => player.key === key || player.moreKeys.includes(key)) : undefined;
  }
  getFaction(id: number) {
    return this.state.factions.find((faction) => faction.id === id);
  }
  getItem(id: number) {
    return this.items[id - 1];
  }
}
