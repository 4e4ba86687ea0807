import type { Writable } from "../src/utils/exact_json.ts";
import type { Faction, Player } from "./state.ts";
import type { World } from "./world.ts";

/** One question to the game's API. */
export interface Call {
  world: World;
  /** Whose key asks. */
  me: Player;
  /** The id in the address; empty: the asking player's own record. */
  id: string;
  query: URLSearchParams;
  /** The website's address, for the links in the game's texts: "http://www.zendra.localhost:PORT". */
  site: string;
}

export const errorTexts: Record<number, string> = {
  1: "Key is empty",
  2: "Incorrect key",
  3: "Wrong type",
  4: "Wrong fields",
  5: "Too many requests",
  6: "Incorrect ID",
  7: "Incorrect ID-entity relation",
  8: "IP block",
  9: "API disabled",
  10: "Key owner is in federal jail",
  11: "Key change error",
  12: "Key read error",
  13: "The key is temporarily disabled due to owner inactivity",
  14: "Daily read limit reached",
  15: "Temporary error",
  16: "Access level of this key is not high enough",
  17: "Backend error occurred, please try again",
  18: "API key has been paused by the owner",
};

export class GameError extends Error {
  readonly code: number;
  constructor(code: number) {
    super(errorTexts[code] ?? "Unknown error");
    this.code = code;
  }
}

/** Objects keyed by ids keep their order, and an empty one arrives as a list: the game's server writes it so. */
export function keyed<T>(list: readonly T[], key: (one: T) => string | number, value: (one: T) => Writable): Writable {
  return list.length ? new Map(list.map((one) => [String(key(one)), value(one)])) : [];
}

/** The player whom a call is about. */
export function asked({ world, me, id }: Call): Player {
  if (!id) return me;
  const player = world.player(Number(id));
  if (!player) throw new GameError(6);
  return player;
}
/** For what the game tells nobody else. */
export function own(call: Call): Player {
  const player = asked(call);
  if (player !== call.me) throw new GameError(7);
  return player;
}

/** The faction whom a call is about; none: there is no such faction. */
export const askedFaction = ({ world, me, id }: Call) => world.faction(id ? Number(id) : me.faction);
/** For what only members with the right to it may read. */
export function ownFaction(call: Call): Faction {
  const faction = askedFaction(call);
  if (!faction || faction.id !== call.me.faction || !call.me.factionAccess) throw new GameError(7);
  return faction;
}

export const limitOf = ({ query }: Call, otherwise = 100) => Number(query.get("limit")) || otherwise;

export const links = (next: string | null = null, prev: string | null = null) => ({
  _metadata: { links: { next, prev } },
});
/** One page of a list, with the addresses of its neighbours. */
export function pageOf<T>(call: Call, path: string, list: T[], size: number) {
  const offset = Math.max(0, Number(call.query.get("offset")) || 0);
  const address = (start: number) => `${call.site.replace("//www.", "//api.")}/v2${path}?offset=${start}`;
  return {
    rows: list.slice(offset, offset + size),
    ...links(
      offset + size < list.length ? address(offset + size) : null,
      offset > 0 ? address(Math.max(0, offset - size)) : null,
    ),
  };
}
