import { FilterRange, matchesRangeFilter } from "../../models/chaining/range.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { bool, nullable, type RecordOf, record, withDefault } from "../../models/record.ts";
import { maxFairFight } from "../strength/strength.ts";

/** Filters for the target list. A missing range accepts all targets. */
export const TargetsFilters = record({
  enabled: withDefault(bool, false),
  levelRange: nullable(FilterRange),
  lifeRange: nullable(FilterRange),
  fairFightRange: nullable(FilterRange),
  /** Minutes left in hospital; 0 for players who aren't there. */
  hospitalTimeRange: nullable(FilterRange),
});
export type TargetsFilters = Readonly<RecordOf<typeof TargetsFilters>>;
export type TargetRangeFilterName = Exclude<keyof TargetsFilters, "enabled">;

export const targetRangeFilterNames: readonly TargetRangeFilterName[] = [
  "levelRange",
  "lifeRange",
  "fairFightRange",
  "hospitalTimeRange",
];

/** Returns whether the filters are on and at least one range is set. */
export const hasActiveTargetRangeFilters = (filters: TargetsFilters) =>
  filters.enabled && targetRangeFilterNames.some((name) => filters[name]);

export function passesTargetRangeFilters(
  target: TargetModel,
  filters: TargetsFilters,
  fairFight: number,
  nowSeconds: number,
): boolean {
  if (!filters.enabled) return true;
  const { level, life, status } = target;
  const releaseTime = status?.state === "Hospital" ? (status.until ?? 0) : 0;
  return (
    matchesRangeFilter(filters.levelRange, level) &&
    matchesRangeFilter(filters.lifeRange, life?.current) &&
    matchesRangeFilter(filters.fairFightRange, Math.min(fairFight, maxFairFight)) &&
    matchesRangeFilter(filters.hospitalTimeRange, Math.max(0, releaseTime - nowSeconds) / 60)
  );
}
