import type { Datum } from "../../../models/profile/stats_chart_model.ts";

const dayMs = 86_400_000;

/** The legend's order. The colours mean the same in every chart. */
export const statLines = [
  { stat: "strength", label: "STR", color: "#2196F3" },
  { stat: "defense", label: "DEF", color: "#F44336" },
  { stat: "speed", label: "SPD", color: "#FF9800" },
  { stat: "dexterity", label: "DEX", color: "#4CAF50" },
] as const;

/** In seconds; 0: no point has a time. */
const newestTime = (data: readonly Datum[]) =>
  data.reduce((newest, { timestamp }) => Math.max(newest, timestamp ?? 0), 0);

/** The points of so many months of 30 days before the newest point; 0 means all. */
export function withinMonths(data: readonly Datum[], months: number): readonly Datum[] {
  const newest = newestTime(data);
  if (months <= 0 || newest === 0) return data;
  const start = newest - months * 30 * 86_400;
  return data.filter(({ timestamp }) => timestamp !== null && timestamp > start);
}

/** What to tell the player about a history that stopped a while ago. */
export function ageWarning(data: readonly Datum[], fromCache: boolean, now: number): string | null {
  const newest = newestTime(data);
  if (newest === 0) return null;
  const days = Math.trunc((now - newest * 1000) / dayMs);
  if (days >= 31) return "ZS sent data older than 1 month";
  return days > 5 && fromCache ? "Displaying old cached data (> 5 days)" : null;
}

/** Whole percents of the newest point, in the legend's order. */
export function sharesOf(point: Datum | undefined): number[] {
  const values = statLines.map(({ stat }) => point?.[stat] ?? 0);
  const total = values.reduce((sum, value) => sum + value, 0);
  return values.map((value) => (total === 0 ? 0 : Math.round((value * 100) / total)));
}
