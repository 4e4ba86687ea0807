import { two } from "./numbers.ts";

/** "2031-05-17", where the player is. */
export function dayOf(ms: number): string {
  const date = new Date(ms);
  return `${String(date.getFullYear()).padStart(4, "0")}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/** Its last moment: what ends today is still there today. */
export const endOf = (day: string): number => new Date(`${day}T23:59:59`).getTime();
