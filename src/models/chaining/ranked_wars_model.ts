import { JsonObject } from "../../utils/exact_json.ts";
import { int, mapOf, maybe, type RecordOf, record, text } from "../record.ts";

export const War = record({
  start: maybe(int),
  /** 0 while the war has not ended. */
  end: maybe(int),
  /** The score lead that wins. */
  target: maybe(int),
  winner: maybe(int),
});
export const WarFaction = record({ name: maybe(text), score: maybe(int), chain: maybe(int) });
export type WarFaction = RecordOf<typeof WarFaction>;

/** Factions by id, in the order of the reply. */
export const RankedWar = record({ factions: maybe(mapOf(WarFaction)), war: maybe(War) });
export type RankedWar = RecordOf<typeof RankedWar>;

const fields = record({ rankedwars: maybe(mapOf(RankedWar)) });

/** The game's ranked wars by id. */
export type RankedWarsModel = RecordOf<typeof fields>;

export const RankedWarsModel = {
  ...fields,
  fromJson(json: JsonObject): RankedWarsModel {
    const wars = json.get("rankedwars");
    // Without any war the game sends an empty list.
    return fields.fromJson(
      Array.isArray(wars) && wars.length === 0 ? new JsonObject([["rankedwars", new JsonObject()]]) : json,
    );
  },
};
