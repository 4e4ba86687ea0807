import { type RecordOf, real, record, required } from "../record.ts";

/** A range of numbers that includes both ends. */
export const FilterRange = record({ start: required(real), end: required(real) });
export type FilterRange = RecordOf<typeof FilterRange>;

/** Returns whether a value is in a range. Without a range, always true. Otherwise false for an unknown value. */
export const matchesRangeFilter = (range: FilterRange | null, value: number | null | undefined): boolean =>
  !range || (value != null && value >= range.start && value <= range.end);
