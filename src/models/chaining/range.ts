import { type RecordOf, real, record, required } from "../record.ts";

/** A range of numbers that includes both ends. */
export const Range = record({ start: required(real), end: required(real) });
export type Range = RecordOf<typeof Range>;

/** Whether the value is in the range. True for all values if there is no range; otherwise false for unknown values. */
export const isInRange = (range: Range | null, value: number | null | undefined): boolean =>
  !range || (value != null && value >= range.start && value <= range.end);
