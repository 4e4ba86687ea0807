import { the } from "../../config/registry.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";

/** Moves a card. `to` is its index in the order without the moved card. */
export function moveCard(from: number, to: number) {
  const settings = the("SettingsProvider");
  const order = settings.profileSectionOrder;
  settings.profileSectionOrder = order.toSpliced(from, 1).toSpliced(to, 0, order[from]!);
}

export function setStatsChartEnabled(on: boolean) {
  const settings = the("SettingsProvider");
  settings.setZendraStatsChartEnabled(on);
  // Switching the chart off and on again makes the app download new data.
  if (!on) settings.setZendraStatsChartDateTime(0);
}

/** Number of months and label. 0 months: all data. */
export type ChartRange = readonly [months: number, label: string];

/** Each range with the number of months that the data must exceed for it. */
const allRanges: readonly (readonly [...ChartRange, over: number])[] = [
  [3, "3 Months", Number.NEGATIVE_INFINITY],
  [6, "6 Months", 5],
  [12, "1 Year", 11],
  [24, "2 Years", 23],
  [36, "3 Years", 35],
  [0, "All Time", 25],
];
const monthSeconds = 30 * 86_400;

/** Returns the ranges that the player's data covers, or all ranges if there is no data. */
export function getAvailableChartRanges(chart: StatsChartZendraStats | null): {
  options: ChartRange[];
  hasData: boolean;
} {
  const times = (chart?.data ?? []).flatMap(({ timestamp }) => timestamp ?? []);
  const known = times.length > 0;
  const span = known
    ? times.reduce((a, b) => Math.max(a, b)) - times.reduce((a, b) => Math.min(a, b))
    : Number.POSITIVE_INFINITY;
  const months = span / monthSeconds;
  const fitting = allRanges.filter(([, , minMonths]) => months > minMonths);
  return { options: fitting.map(([value, label]) => [value, label] as const), hasData: known };
}
