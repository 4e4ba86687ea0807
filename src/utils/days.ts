import { padToTwoDigits } from "./numbers.ts";

const maxDateMs = 8.64e15;

/**
 * Converts epoch milliseconds to a `Date`. Numbers from the game may be larger than a `Date` can hold; they become the
 * latest possible date.
 */
export const msToClampedDate = (ms: number): Date => new Date(Math.min(ms, maxDateMs));

/** Formats epoch milliseconds as a day such as "2031-05-17", in the user's time zone. */
export function formatLocalIsoDate(ms: number): string {
  const date = new Date(ms);
  return `${String(date.getFullYear()).padStart(4, "0")}-${padToTwoDigits(date.getMonth() + 1)}-${padToTwoDigits(date.getDate())}`;
}

/** Returns the last second of a day such as "2031-05-17", in epoch milliseconds. */
export const getIsoDateEndMs = (day: string): number => new Date(`${day}T23:59:59`).getTime();
