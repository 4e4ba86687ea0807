import { bool, int, listOf, mapOf, maybe, needed, type RecordOf, record, text } from "../record.ts";

const Time = record({
  /** Unix seconds of the next attack; 0: none is set. */
  clear: maybe(int),
  current: maybe(int),
  /** One is under way. */
  attack: needed(bool),
  /** What looting waits for while none is set. */
  reason: maybe(text),
});

const Npc = record({
  name: maybe(text),
  hosp_out: maybe(int),
  /** It is attacked this time. */
  clear: maybe(bool),
});

/** When players who attack together will do so, and whom. */
export const LootRangers = record({ time: needed(Time), npcs: needed(mapOf(Npc)), order: needed(listOf(int)) });
export type LootRangers = RecordOf<typeof LootRangers>;
