import { bool, int, listOf, mapOf, nullable, type RecordOf, record, required, text } from "../record.ts";

const NextAttack = record({
  /** When the next attack begins, in epoch seconds; 0 if none is planned. */
  clear: nullable(int),
  current: nullable(int),
  /** Whether an attack is in progress. */
  attack: required(bool),
  /** Why no attack is planned. */
  reason: nullable(text),
});

const Npc = record({
  name: nullable(text),
  hosp_out: nullable(int),
  /** Whether this character is part of the next attack. */
  clear: nullable(bool),
});

/** The loot rangers' plan for their next joint attack. */
export const LootRangers = record({
  time: required(NextAttack),
  npcs: required(mapOf(Npc)),
  order: required(listOf(int)),
});
export type LootRangers = RecordOf<typeof LootRangers>;
