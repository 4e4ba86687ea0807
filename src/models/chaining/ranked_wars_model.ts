import { anyAsText, int, mapOf, mapTypeAcceptingEmptyList, nullable, type RecordOf, record } from "../record.ts";

/** Times, goal and winner of a ranked war. */
export const War = record({
  start: nullable(int),
  /** When the war ended, in epoch seconds; 0 while it is running. */
  end: nullable(int),
  /** The lead in score that wins the war. */
  target: nullable(int),
  winner: nullable(int),
});
/** A faction's score in a ranked war, and the hits of its current chain. */
export const WarFaction = record({ name: nullable(anyAsText), score: nullable(int), chain: nullable(int) });
export type WarFaction = RecordOf<typeof WarFaction>;

/** A ranked war, with its factions by id. */
export const RankedWar = record({ factions: nullable(mapOf(WarFaction)), war: nullable(War) });
export type RankedWar = RecordOf<typeof RankedWar>;

/** The game's ranked wars by id. */
export const RankedWarsModel = record({ rankedwars: nullable(mapTypeAcceptingEmptyList(RankedWar)) });
export type RankedWarsModel = RecordOf<typeof RankedWarsModel>;
