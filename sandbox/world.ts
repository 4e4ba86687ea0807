import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import { bosses, newcomers, stranger } from "./cast.ts";
import { type Item, makeItems } from "./catalogue.ts";
import type { Player, State } from "./state.ts";
import type { FirstValues } from "./subject.ts";
import type { ChatLine } from "./subjects/chat.ts";
import { subjects } from "./subjects/subjects.ts";

export type GameClock = typeof clock;

/** A stored world of another version is not read. New fields need no new version: see `FirstValues`. */
const stateVersion = 1;

function complete<Owner extends object>(owner: Owner, firstValues: FirstValues<Owner> = {}, world: World) {
  for (const field of Object.keys(firstValues) as (keyof Owner)[]) {
    if (!(field in owner)) owner[field] = firstValues[field]!(owner, world);
  }
}

/** What has a time in it needs no ticking: the world is read off the clock. */
export class World {
  readonly clock: GameClock;
  items: readonly Item[];
  readonly subjects = subjects;
  state!: State;
  /** Selections that version 2 gives in their old form when a request doesn't say. */
  legacy = "";
  /** Whoever brings what is said in a chat to the others' devices. */
  onSaid: ((line: ChatLine) => void) | undefined;
  private readonly _file: string;

  constructor(options: { clock: GameClock; file: string; items?: number }) {
    this.clock = options.clock;
    this.items = makeItems(options.items);
    this._file = options.file;
    const kept = this._read();
    if (kept?.clockOffset) this.clock.setOffset(kept.clockOffset);
    this._begin(kept ?? this._newState());
  }

  private _read(): State | null {
    try {
      const state = JSON.parse(readFileSync(this._file, "utf8")) as State;
      return state.version === stateVersion ? state : null;
    } catch {
      // No file yet, or one that can't be read: a new world begins.
      return null;
    }
  }

  private _newState(): State {
    const fixed = { version: stateVersion, born: this.now(), clockOffset: 0, port: 0, nextId: 5_000_000, sessions: {} };
    return { ...fixed, ...newcomers() } as State;
  }
  private _begin(state: State) {
    this.state = state;
    // A world of an earlier version has none.
    state.bosses ??= bosses() as Player[];
    for (const { faction } of subjects) for (const one of state.factions) complete(one, faction, this);
    for (const { player } of subjects) {
      for (const one of [...state.players, ...state.bosses]) complete(one, player, this);
    }
    for (const subject of subjects) complete(state, subject.state, this);
    this.save();
  }

  /** Call it after every change. */
  save() {
    this.state.clockOffset = this.clock.offset;
    try {
      mkdirSync(dirname(this._file), { recursive: true, mode: 0o700 });
      writeFileSync(`${this._file}.new`, JSON.stringify(this.state), { mode: 0o600 });
      renameSync(`${this._file}.new`, this._file);
    } catch (error) {
      // On a full disk the game goes on; the next change saves all of it.
      log(`The small game can't be saved: ${errorText(error)}`, "sandbox");
    }
  }
  startAgain() {
    this._begin({ ...this._newState(), port: this.state.port });
  }

  stock(count: number) {
    this.items = makeItems(count);
  }
  /** Until so many live here. */
  settle(count: number) {
    const { players } = this.state;
    while (players.length < count) {
      const newcomer = stranger(players.length + 1) as Player;
      players.push(newcomer);
      for (const { player } of subjects) complete(newcomer, player, this);
    }
  }

  now() {
    return this.clock.seconds();
  }
  newId() {
    return this.state.nextId++;
  }

  player(id: number) {
    const { players, bosses } = this.state;
    return players.find((player) => player.id === id) ?? bosses.find((boss) => boss.id === id);
  }
  isBoss(player: Player) {
    return this.state.bosses.includes(player);
  }
  playerWithKey(key: string) {
    return key ? this.state.players.find((player) => player.key === key || player.moreKeys.includes(key)) : undefined;
  }
  faction(id: number) {
    return this.state.factions.find((faction) => faction.id === id);
  }
  item(id: number) {
    return this.items[id - 1];
  }
}
