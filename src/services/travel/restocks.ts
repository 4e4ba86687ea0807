import type { CloudFields } from "../../platform/cloud.ts";

/** The quantity of an item in a foreign shop at a time, in epoch seconds. */
export interface StockSample {
  at: number;
  quantity: number;
}

/** The known history of one item's stock in a foreign shop. */
export interface StockHistory {
  /** Sorted by time, the oldest first. */
  samples: readonly StockSample[];
  /** Average time in seconds during which the item is sold out; 0 if unknown. */
  averageSoldOutSeconds: number;
  /** Percentage of restocks that came after about the average time; 0 if too few restocks are known. */
  restockReliability: number;
  /** When the item last ran out of stock, in epoch seconds; 0 if unknown. */
  lastSoldOutAt: number;
}

const minRestocksForReliability = 6;
const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);

export function readStockHistory({ periodicMap, restockElapsed, lastEmpty }: CloudFields): StockHistory {
  const samples = Object.entries(Object(periodicMap) as CloudFields)
    .map(([at, quantity]) => ({ at: Number(at), quantity }))
    .filter((sample): sample is StockSample => Number.isInteger(sample.at) && isNumber(sample.quantity))
    .sort((one, other) => one.at - other.at);
  const restockDelays = (Array.isArray(restockElapsed) ? restockElapsed : []).filter(isNumber);
  const averageSoldOutSeconds =
    restockDelays.length === 0
      ? 0
      : Math.trunc(restockDelays.reduce((sum, one) => sum + one, 0) / restockDelays.length);
  const regularRestockCount = restockDelays.filter(
    (one) => Math.abs(one - averageSoldOutSeconds) < 0.2 * averageSoldOutSeconds,
  ).length;
  return {
    samples,
    averageSoldOutSeconds,
    restockReliability:
      restockDelays.length < minRestocksForReliability
        ? 0
        : Math.trunc((regularRestockCount * 100) / restockDelays.length),
    lastSoldOutAt: isNumber(lastEmpty) ? lastEmpty : 0,
  };
}

/**
 * Maximum average sold-out time of items whose late restock is reported as overdue. For slower items, a late restock is
 * taken as missed, and the one after it is predicted.
 */
const maxAverageSoldOutSecondsForOverdue = 5 * 3600;

/** Returns when the next restock is expected, in epoch milliseconds, and whether it is late. Null means unknown. */
export function predictRestock(
  { averageSoldOutSeconds, lastSoldOutAt }: StockHistory,
  now: number,
): { at: number; isOverdue: boolean } | null {
  if (averageSoldOutSeconds < 1 || lastSoldOutAt <= 0) return null;
  const seconds = now / 1000;
  const nextAt = lastSoldOutAt + averageSoldOutSeconds;
  if (nextAt > seconds) return { at: nextAt * 1000, isOverdue: false };
  if (
    averageSoldOutSeconds < maxAverageSoldOutSecondsForOverdue &&
    seconds < nextAt + Math.trunc(averageSoldOutSeconds / 2)
  )
    return { at: nextAt * 1000, isOverdue: true };
  const cycleCount = Math.floor((seconds - lastSoldOutAt) / averageSoldOutSeconds);
  return { at: (lastSoldOutAt + averageSoldOutSeconds * (cycleCount + 1)) * 1000, isOverdue: false };
}

/** Returns how many items were sold per second while the item was last in stock; 0 if unknown. */
export function getItemsSoldPerSecond({ samples }: StockHistory): number {
  const lastIndex = samples.findLastIndex(({ quantity }) => quantity > 0);
  const firstIndex = samples.findLastIndex(({ quantity }, index) => index < lastIndex && quantity === 0) + 1;
  const [first, last] = [samples[firstIndex], samples[lastIndex]];
  return !first || !last || first === last ? 0 : Math.max(0, (first.quantity - last.quantity) / (last.at - first.at));
}

/** Returns the samples at which the item was in stock again. */
export const findRestockSamples = (samples: readonly StockSample[]): StockSample[] =>
  samples.filter(({ quantity }, index) => index > 0 && quantity > 0 && samples[index - 1]!.quantity === 0);

const minRestocksToShortenChart = 6;
const shortenedChartSeconds = 12 * 3600;

/** Returns the samples for a small chart: the last 12 hours if there were many restocks, else all. */
export function getChartSamples(samples: readonly StockSample[]): { samples: readonly StockSample[]; isCut: boolean } {
  const restockCount = findRestockSamples(samples).length + Number((samples[0]?.quantity ?? 0) > 0);
  if (restockCount < minRestocksToShortenChart) return { samples, isCut: false };
  const chartStart = samples.at(-1)!.at - shortenedChartSeconds;
  return { samples: samples.filter(({ at }) => at >= chartStart), isCut: true };
}
