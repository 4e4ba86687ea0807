import { bool, listOf, nullable, type RecordOf, record, text, truncatedInt, withDefault } from "../record.ts";

/** The user's battle stats on one day, with the time in epoch seconds. */
export const Datum = record({
  strength: nullable(truncatedInt),
  defense: nullable(truncatedInt),
  speed: nullable(truncatedInt),
  dexterity: nullable(truncatedInt),
  total: nullable(truncatedInt),
  timestamp: nullable(truncatedInt),
});
export type Datum = RecordOf<typeof Datum>;

/** The ZendraStats site's response with the history of the user's battle stats. */
export const StatsChartZendraStats = record({
  status: nullable(bool),
  message: nullable(text),
  share_hof: nullable(truncatedInt),
  data: withDefault(listOf(Datum), () => []),
});
export type StatsChartZendraStats = RecordOf<typeof StatsChartZendraStats>;
