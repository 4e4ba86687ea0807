import { asText, int, mapOf, mapOrNone, maybe, type RecordOf, record } from "../record.ts";

export const War = record({
  start: maybe(int),
  /** 0 while the war has not ended. */
  end: maybe(int),
  /** The score lead that wins. */
  target: maybe(int),
  winner: maybe(int),
});
export const WarFaction = record({ name: maybe(asText), score: maybe(int), chain: maybe(int) });
export type WarFaction = RecordOf<typeof WarFaction>;

/** Factions by id, in the order of the reply. */
export const RankedWar = record({ factions: maybe(mapOf(WarFaction)), war: maybe(War) });
export type RankedWar = RecordOf<typeof RankedWar>;

/** The game's ranked wars by id. */
export const RankedWarsModel = record({ rankedwars: maybe(mapOrNone(RankedWar)) });
export type RankedWarsModel = RecordOf<typeof RankedWarsModel>;
