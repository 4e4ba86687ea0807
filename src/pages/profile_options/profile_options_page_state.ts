import { the } from "../../config/registry.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";

/** Moves a card. `toIndex` is its index in the order without the moved card. */
export function moveCardAndSaveOrder(fromIndex: number, toIndex: number) {
  const settings = the("SettingsProvider");
  const cardOrder = settings.profileSectionOrder;
  settings.profileSectionOrder = cardOrder.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, cardOrder[fromIndex]!);
}

export function setStatsChartEnabled(on: boolean) {
  const settings = the("SettingsProvider");
  settings.setZendraStatsChartEnabled(on);
  // Switching the chart off and on again makes the app download new data.
  if (!on) settings.setZendraStatsChartDateTime(0);
}

/** Number of months and label. 0 months: all data. */
export type ChartRangeOption = readonly [months: number, label: string];

/** Each range with the number of months that the data must exceed for it. */
const allChartRanges: readonly (readonly [...ChartRangeOption, over: number])[] = [
  [3, "3 Months", Number.NEGATIVE_INFINITY],
  [6, "6 Months", 5],
  [12, "1 Year", 11],
  [24, "2 Years", 23],
  [36, "3 Years", 35],
  [0, "All Time", 3],
];
const monthSeconds = 30 * 86_400;

/** Returns the ranges that the user's data covers, or all ranges if there is no data. */
export function getAvailableChartRanges(chart: StatsChartZendraStats | null): {
  options: ChartRangeOption[];
  hasData: boolean;
} {
  const timestamps = (chart?.data ?? []).flatMap(({ timestamp }) => timestamp ?? []);
  const hasTimestamps = timestamps.length > 0;
  const spanSeconds = hasTimestamps
    ? timestamps.reduce((a, b) => Math.max(a, b)) - timestamps.reduce((a, b) => Math.min(a, b))
    : Number.POSITIVE_INFINITY;
  const availableMonths = spanSeconds / monthSeconds;
  const availableRanges = allChartRanges.filter(([, , minMonths]) => availableMonths > minMonths);
  return { options: availableRanges.map(([value, label]) => [value, label] as const), hasData: hasTimestamps };
}
