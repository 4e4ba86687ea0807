import { bool, int, listOf, mapOf, nullable, type RecordOf, record, required, text } from "../record.ts";

/** The time of the next attack, or why none is planned. */
const NextAttackTimeAndStatus = record({
  /** When the next attack begins, in epoch seconds; 0 if none is planned. */
  clear: nullable(int),
  current: nullable(int),
  /** Whether an attack is in progress. */
  attack: required(bool),
  /** What has to happen before the attacks resume, such as "everybody has left hospital". */
  reason: nullable(text),
});

const Npc = record({
  name: nullable(text),
  hosp_out: nullable(int),
  /** Whether this boss is a target of the next attack. */
  clear: nullable(bool),
});

/** The response with the Loot Rangers' plan for their next joint attack on bosses. */
export const LootRangers = record({
  time: required(NextAttackTimeAndStatus),
  npcs: required(mapOf(Npc)),
  order: required(listOf(int)),
});
export type LootRangers = RecordOf<typeof LootRangers>;
