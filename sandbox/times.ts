import type { World } from "./world.ts";

/** Durations in seconds. */
export const minute = 60;
export const hour = 3_600;
export const day = 86_400;

export const daysSince = (world: World, time: number) => Math.floor((world.now() - time) / day);
