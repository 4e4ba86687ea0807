import { needed, type RecordOf, real, record } from "../record.ts";

/** Both ends belong to it. */
export const Range = record({ start: needed(real), end: needed(real) });
export type Range = RecordOf<typeof Range>;

/** Without a range everything passes, else only what is known and lies in it. */
export const inRange = (range: Range | null, value: number | null | undefined): boolean =>
  !range || (value != null && value >= range.start && value <= range.end);
