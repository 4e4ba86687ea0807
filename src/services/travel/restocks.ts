import type { CloudFields } from "../../platform/cloud.ts";

/** What was left of a stock at a moment, in seconds since the epoch. */
export interface Sample {
  at: number;
  quantity: number;
}

/** What is known of one stock's past. */
export interface StockHistory {
  /** The oldest first. */
  samples: readonly Sample[];
  /** How long it is sold out, in seconds; 0: unknown. */
  average: number;
  /** How many of those times were near that, in percent. */
  reliability: number;
  /** Seconds since the epoch; 0: never seen. */
  lastEmpty: number;
}

const fewestCycles = 6;
const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);

export function readHistory({ periodicMap, restockElapsed, lastEmpty }: CloudFields): StockHistory {
  const samples = Object.entries(Object(periodicMap) as CloudFields)
    .map(([at, quantity]) => ({ at: Number(at), quantity }))
    .filter((sample): sample is Sample => Number.isInteger(sample.at) && isNumber(sample.quantity))
    .sort((one, other) => one.at - other.at);
  const cycles = (Array.isArray(restockElapsed) ? restockElapsed : []).filter(isNumber);
  const average = cycles.length === 0 ? 0 : Math.trunc(cycles.reduce((sum, one) => sum + one, 0) / cycles.length);
  const near = cycles.filter((one) => Math.abs(one - average) < 0.2 * average).length;
  return {
    samples,
    average,
    reliability: cycles.length < fewestCycles ? 0 : Math.trunc((near * 100) / cycles.length),
    lastEmpty: isNumber(lastEmpty) ? lastEmpty : 0,
  };
}

const quickSeconds = 5 * 3600;

/** When it should be there again, in milliseconds since the epoch. Null: nobody can tell. */
export function nextRestock(
  { average, lastEmpty }: StockHistory,
  now: number,
): { at: number; isOverdue: boolean } | null {
  if (average < 1 || lastEmpty <= 0) return null;
  const seconds = now / 1000;
  const next = lastEmpty + average;
  if (next > seconds) return { at: next * 1000, isOverdue: false };
  if (average < quickSeconds && seconds < next + Math.trunc(average / 2)) return { at: next * 1000, isOverdue: true };
  const cycles = Math.floor((seconds - lastEmpty) / average);
  return { at: (lastEmpty + average * (cycles + 1)) * 1000, isOverdue: false };
}

/** How many are sold in a second, since it came last; 0: unknown. */
export function depletionRate({ samples }: StockHistory): number {
  const last = samples.at(-1);
  if (!last || last.quantity === 0) return 0;
  const first = samples[samples.findLastIndex(({ quantity }) => quantity === 0) + 1]!;
  return first.at === last.at ? 0 : Math.max(0, (first.quantity - last.quantity) / (last.at - first.at));
}

/** The moments since the first sample at which it was there again. */
export const restocksIn = (samples: readonly Sample[]): Sample[] =>
  samples.filter(({ quantity }, place) => place > 0 && quantity > 0 && samples[place - 1]!.quantity === 0);

const manyRestocks = 6;
const chartSeconds = 12 * 3600;

/** As much of the past as a small chart can show. */
export function recentSamples(samples: readonly Sample[]): { samples: readonly Sample[]; isCut: boolean } {
  const restocks = restocksIn(samples).length + Number((samples[0]?.quantity ?? 0) > 0);
  if (restocks < manyRestocks) return { samples, isCut: false };
  const from = samples.at(-1)!.at - chartSeconds;
  return { samples: samples.filter(({ at }) => at >= from), isCut: true };
}
