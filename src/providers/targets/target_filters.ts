import { inRange, Range } from "../../models/chaining/range.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { bool, maybe, or, type RecordOf, record } from "../../models/record.ts";
import { mostFairFight } from "../strength/strength.ts";

/** Which targets the list shows; a missing range lets everybody through. */
export const TargetsFilters = record({
  enabled: or(bool, false),
  levelRange: maybe(Range),
  lifeRange: maybe(Range),
  fairFightRange: maybe(Range),
  /** Minutes left in hospital; 0 for everybody else. */
  hospitalTimeRange: maybe(Range),
});
export type TargetsFilters = Readonly<RecordOf<typeof TargetsFilters>>;
export type RangeName = Exclude<keyof TargetsFilters, "enabled">;

export const rangeNames: readonly RangeName[] = ["levelRange", "lifeRange", "fairFightRange", "hospitalTimeRange"];

/** Whether any filter can hide somebody. */
export const areInForce = (filters: TargetsFilters) => filters.enabled && rangeNames.some((name) => filters[name]);

export function passes(target: TargetModel, filters: TargetsFilters, fairFight: number, nowSeconds: number): boolean {
  if (!filters.enabled) return true;
  const { level, life, status } = target;
  const release = status?.state === "Hospital" ? (status.until ?? 0) : 0;
  return (
    inRange(filters.levelRange, level) &&
    inRange(filters.lifeRange, life?.current) &&
    inRange(filters.fairFightRange, Math.min(fairFight, mostFairFight)) &&
    inRange(filters.hospitalTimeRange, Math.max(0, release - nowSeconds) / 60)
  );
}
