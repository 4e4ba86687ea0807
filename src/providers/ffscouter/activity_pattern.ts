import type { FFScouterActivityBucket, FFScouterActivityResponse } from "../../models/ffscouter/responses.ts";
import { clock } from "../../utils/clock.ts";

const daySeconds = 86_400;
const getMean = (values: readonly number[]) =>
  values.length === 0 ? 0 : values.reduce((sum, value) => sum + value, 0) / values.length;

/**
 * How active a player or faction is over a typical day in game time. The day is divided into equal slots, each with a
 * value from 0 to 1.
 */
export class FFScouterActivityPattern {
  readonly bucketSeconds: number;
  readonly values: readonly number[];

  constructor(bucketSeconds: number, values: readonly number[]) {
    this.bucketSeconds = bucketSeconds;
    this.values = values;
  }

  /** Averages the days of a response into one typical day. */
  static fold(
    { bucketSeconds, buckets }: FFScouterActivityResponse,
    getActivity: (bucket: FFScouterActivityBucket) => number,
  ): FFScouterActivityPattern {
    const slotSeconds = bucketSeconds ?? 300;
    // Returns an empty pattern for slots that are longer than a day, as they can't be averaged into one day.
    if (slotSeconds < 1 || slotSeconds > daySeconds) return new FFScouterActivityPattern(daySeconds, []);
    const slots = Array.from({ length: Math.floor(daySeconds / slotSeconds) }, (): number[] => []);
    for (const bucket of buckets) {
      const secondOfDay = ((bucket.ts % daySeconds) + daySeconds) % daySeconds;
      slots[Math.floor(secondOfDay / slotSeconds) % slots.length]!.push(getActivity(bucket));
    }
    return new FFScouterActivityPattern(slotSeconds, slots.map(getMean));
  }

  get hasData() {
    return this.values.some((value) => value > 0);
  }
  get overallActivity() {
    return getMean(this.values);
  }

  /** Returns the activity at the current time of day. */
  valueAt(): number {
    const slot = Math.floor((clock.getEpochSeconds() % daySeconds) / this.bucketSeconds);
    return this.values[slot % this.values.length] ?? 0;
  }

  /** Returns the activity for each of the 24 hours. */
  hourly(): number[] {
    const slots = Math.min(720, Math.max(1, Math.floor(3600 / this.bucketSeconds)));
    return Array.from({ length: 24 }, (_, hour) => getMean(this.values.slice(hour * slots, (hour + 1) * slots)));
  }
}
