/*
 * Gives unit lengths and counts full 24-hour periods, not calendar days, since a time.
 */
import type { World } from "./world.ts";

/** Durations in seconds. */
export const minuteSeconds = 60;
export const hourSeconds = 3_600;
export const daySeconds = 86_400;

export const getDaysSince = (world: World, time: number) => Math.floor((world.nowSeconds() - time) / daySeconds);
