import { int, nullable, type RecordOf, real, record, required } from "../record.ts";

export const ChainDetails = record({
  /** Number of hits so far. */
  current: nullable(int),
  max: nullable(int),
  /** Seconds until the chain breaks. */
  timeout: nullable(int),
  modifier: nullable(real),
  /** Remaining seconds of the cooldown after a chain; 0 if there is none. */
  cooldown: nullable(int),
  /** When the chain began, in epoch seconds. */
  start: nullable(int),
});
export type ChainDetails = RecordOf<typeof ChainDetails>;

/** The current chain of the user's faction. */
export const ChainModel = record({ chain: required(ChainDetails) });
export type ChainModel = RecordOf<typeof ChainModel>;
