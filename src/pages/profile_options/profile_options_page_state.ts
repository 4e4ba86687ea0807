import { the } from "../../config/registry.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";

/** `to` counts in the order without the moved card. */
export function moveSection(from: number, to: number) {
  const settings = the("SettingsProvider");
  const order = settings.profileSectionOrder;
  settings.profileSectionOrder = order.toSpliced(from, 1).toSpliced(to, 0, order[from]!);
}

export function showStatsChart(on: boolean) {
  const settings = the("SettingsProvider");
  settings.setZendraStatsChartEnabled(on);
  // Switching it off and on again is the player's way to a fresh download.
  if (!on) settings.setZendraStatsChartDateTime(0);
}

/** Months and label; 0: all there is. */
export type ChartRange = readonly [months: number, label: string];

/** Each with the months that the data must span for it. */
const ranges: readonly (readonly [...ChartRange, over: number])[] = [
  [3, "3 Months", Number.NEGATIVE_INFINITY],
  [6, "6 Months", 5],
  [12, "1 Year", 11],
  [24, "2 Years", 23],
  [36, "3 Years", 35],
  [0, "All Time", 25],
];
const monthSeconds = 30 * 86_400;

/** The ranges that the player's data allows; without data all of them. */
export function chartRanges(chart: StatsChartZendraStats | null): { options: ChartRange[]; known: boolean } {
  const times = (chart?.data ?? []).flatMap(({ timestamp }) => timestamp ?? []);
  const known = times.length > 0;
  const span = known
    ? times.reduce((a, b) => Math.max(a, b)) - times.reduce((a, b) => Math.min(a, b))
    : Number.POSITIVE_INFINITY;
  const months = span / monthSeconds;
  const fitting = ranges.filter(([, , over]) => months > over);
  return { options: fitting.map(([value, label]) => [value, label] as const), known };
}
