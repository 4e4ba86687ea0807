import { two } from "./numbers.ts";

const lastMs = 8.64e15;

/** A moment in milliseconds since the epoch. The game may tell any number, and beyond this one there are no dates. */
export const dateAt = (ms: number): Date => new Date(Math.min(ms, lastMs));

/** "2031-05-17", where the player is. */
export function dayOf(ms: number): string {
  const date = new Date(ms);
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** Its last moment: what ends today is still there today. */
export const endOf = (day: string): number => new Date(`${day}T23:59:59`).getTime();
