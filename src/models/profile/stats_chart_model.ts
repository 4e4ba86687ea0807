import { bool, listOf, maybe, or, type RecordOf, record, text, wholeOf } from "../record.ts";

/** One day of the player's battle stats; the time is in Unix seconds. */
export const Datum = record({
  strength: maybe(wholeOf),
  defense: maybe(wholeOf),
  speed: maybe(wholeOf),
  dexterity: maybe(wholeOf),
  total: maybe(wholeOf),
  timestamp: maybe(wholeOf),
});
export type Datum = RecordOf<typeof Datum>;

/** The stats site's history of the player. */
export const StatsChartZendraStats = record({
  status: maybe(bool),
  message: maybe(text),
  share_hof: maybe(wholeOf),
  data: or(listOf(Datum), () => []),
});
export type StatsChartZendraStats = RecordOf<typeof StatsChartZendraStats>;
