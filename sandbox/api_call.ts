import type { JsonWritable } from "../src/utils/exact_json.ts";
import type { Faction, Player } from "./state.ts";
import type { World } from "./world.ts";

/** A request to the game's API. */
export interface ApiCall {
  world: World;
  /** The owner of the API key. */
  caller: Player;
  /** The id in the address; empty if the request is about the caller. */
  id: string;
  query: URLSearchParams;
  /** The address of the local game's website, for links and images in responses: "http://www.zendra.localhost:8090". */
  siteAddress: string;
}

export const apiErrorTexts: Record<number, string> = {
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

export class GameApiError extends Error {
  readonly code: number;
  constructor(code: number) {
    super(apiErrorTexts[code] ?? "Unknown error");
    this.code = code;
  }
}

/**
 * Converts a list to a JSON object by key, in the list's order. An empty list stays an empty list, as in the real
 * game's responses.
 */
export function toKeyedObject<T>(
  list: readonly T[],
  key: (one: T) => string | number,
  value: (one: T) => JsonWritable,
): JsonWritable {
  return list.length ? new Map(list.map((one) => [String(key(one)), value(one)])) : [];
}

/** Returns the player whom the request is about. */
export function getRequestedPlayer({ world, caller, id }: ApiCall): Player {
  if (!id) return caller;
  const player = world.getPlayer(Number(id));
  if (!player) throw new GameApiError(6);
  return player;
}
/** Returns the requested player, and refuses requests about anybody but the caller. For private data. */
export function requireOwnPlayer(call: ApiCall): Player {
  const player = getRequestedPlayer(call);
  if (player !== call.caller) throw new GameApiError(7);
  return player;
}

/** Returns the faction that the request is about, or undefined if it doesn't exist. */
export const getRequestedFaction = ({ world, caller, id }: ApiCall) =>
  world.getFaction(id ? Number(id) : caller.faction);
/** Returns the caller's own faction, and refuses callers without access to its data. */
export function requireOwnFactionWithAccess(call: ApiCall): Faction {
  const faction = getRequestedFaction(call);
  if (!faction || faction.id !== call.caller.faction || !call.caller.factionAccess) throw new GameApiError(7);
  return faction;
}

/** Returns the maximum number of entries that the request wants. */
export const getRequestedLimitOrDefault = ({ query }: ApiCall, defaultLimit = 100) =>
  Number(query.get("limit")) || defaultLimit;

export const createPaginationMetadata = (next: string | null = null, prev: string | null = null) => ({
  _metadata: { links: { next, prev } },
});
/** Returns one page of a list, with links to the previous and the next page. */
export function paginate<T>(call: ApiCall, path: string, list: T[], size: number) {
  const offset = Math.max(0, Number(call.query.get("offset")) || 0);
  const getPartAddress = (start: number) => `${call.siteAddress.replace("//www.", "//api.")}/v2${path}?offset=${start}`;
  return {
    rows: list.slice(offset, offset + size),
    ...createPaginationMetadata(
      offset + size < list.length ? getPartAddress(offset + size) : null,
      offset > 0 ? getPartAddress(Math.max(0, offset - size)) : null,
    ),
  };
}
