import { type RecordOf, real, record, required } from "../record.ts";

/** A range of numbers that includes both ends. */
export const Range = record({ start: required(real), end: required(real) });
export type Range = RecordOf<typeof Range>;

/** Whether the value is in the range. Without a range, every value is; within one, unknown values never are. */
export const isInRange = (range: Range | null, value: number | null | undefined): boolean =>
  !range || (value != null && value >= range.start && value <= range.end);
