import { int, maybe, needed, type RecordOf, real, record } from "../record.ts";

export const ChainDetails = record({
  current: maybe(int),
  max: maybe(int),
  /** Seconds until the chain breaks. */
  timeout: maybe(int),
  modifier: maybe(real),
  /** Seconds of cooldown after a chain; 0 while one can run. */
  cooldown: maybe(int),
  start: maybe(int),
});
export type ChainDetails = RecordOf<typeof ChainDetails>;

/** The faction's chain. */
export const ChainModel = record({ chain: needed(ChainDetails) });
export type ChainModel = RecordOf<typeof ChainModel>;
