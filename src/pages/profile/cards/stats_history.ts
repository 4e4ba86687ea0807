import type { Datum } from "../../../models/profile/stats_chart_model.ts";

const dayMs = 86_400_000;

/** Legend labels and chart colours of the battle stats, in display order. */
export const battleStatLabelsAndColors = [
  { stat: "strength", label: "STR", color: "#2196F3" },
  { stat: "defense", label: "DEF", color: "#F44336" },
  { stat: "speed", label: "SPD", color: "#FF9800" },
  { stat: "dexterity", label: "DEX", color: "#4CAF50" },
] as const;

/** Returns the newest timestamp in seconds, or 0 if no point has one. */
const getNewestTimestamp = (data: readonly Datum[]) =>
  data.reduce((newest, { timestamp }) => Math.max(newest, timestamp ?? 0), 0);

/** Returns the points of the last `months` months (30 days each) before the newest point. 0 returns all points. */
export function getPointsOfLastMonths(historyPoints: readonly Datum[], months: number): readonly Datum[] {
  const newestTimestamp = getNewestTimestamp(historyPoints);
  if (months <= 0 || newestTimestamp === 0) return historyPoints;
  const startTimestamp = newestTimestamp - months * 30 * 86_400;
  return historyPoints.filter(({ timestamp }) => timestamp !== null && timestamp > startTimestamp);
}

/** Returns a warning if the newest point is a month old, or if it is six days old and from the cache. Else null. */
export function getOldDataWarning(historyPoints: readonly Datum[], fromCache: boolean, now: number): string | null {
  const newestTimestamp = getNewestTimestamp(historyPoints);
  if (newestTimestamp === 0) return null;
  const days = Math.trunc((now - newestTimestamp * 1000) / dayMs);
  if (days >= 31) return "ZS sent data older than 1 month";
  return days > 5 && fromCache ? "Displaying old cached data (> 5 days)" : null;
}

/** Returns each stat's share of the point's total in whole percent, in the order of the legend. */
export function getStatPercentages(point: Datum | undefined): number[] {
  const statValues = battleStatLabelsAndColors.map(({ stat }) => point?.[stat] ?? 0);
  const statTotal = statValues.reduce((sum, value) => sum + value, 0);
  return statValues.map((value) => (statTotal === 0 ? 0 : Math.round((value * 100) / statTotal)));
}
