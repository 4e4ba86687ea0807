/*
 * Turns numbers and text into display strings, splitting durations by the unit lengths from
 * times.ts.
 */
import { daySeconds, hourSeconds, minuteSeconds } from "./times.ts";

/**
 * A single pass replaces the characters, so the & of a new entity isn't escaped again.
 */
export const escapeHtml = (text: string | number) =>
  String(text).replace(/[&<>"']/g, (c) => `&${{ "&": "amp", "<": "lt", ">": "gt", '"': "quot", "'": "#39" }[c]};`);

/**
 * The minus goes before the dollar sign: -1234.6 becomes -$1,235.
 */
export const formatDollars = (amount: number) =>
  `${amount < 0 ? "-" : ""}$${Math.abs(Math.round(amount)).toLocaleString("en-US")}`;

const formatCountWithUnit = (n: number, unit: string) => `${n} ${unit}${n === 1 ? "" : "s"}`;

/**
 * Rounds down to one unit: 59 seconds give "0 minutes ago", 7199 give "1 hour ago".
 */
export function formatTimeAgo(seconds: number) {
  if (seconds < hourSeconds) return `${formatCountWithUnit(Math.floor(seconds / minuteSeconds), "minute")} ago`;
  if (seconds < daySeconds) return `${formatCountWithUnit(Math.floor(seconds / hourSeconds), "hour")} ago`;
  return `${formatCountWithUnit(Math.floor(seconds / daySeconds), "day")} ago`;
}

export function formatDuration(seconds: number) {
  // Rounding up before the split carries into the hours: 3599 seconds become 60 minutes, so "1 hr
  // 0 mins".
  const minutes = Math.ceil(seconds / minuteSeconds);
  return minutes < 60
    ? formatCountWithUnit(minutes, "min")
    : `${formatCountWithUnit(Math.floor(minutes / 60), "hr")} ${formatCountWithUnit(minutes % 60, "min")}`;
}

/** Formats a duration for the game's icons, with all units even if they are zero. */
export const formatIconDuration = (s: number) =>
  `${Math.floor(s / daySeconds)} days, ${Math.floor((s % daySeconds) / hourSeconds)} hours, ${Math.floor((s % hourSeconds) / minuteSeconds)} minutes and ${s % minuteSeconds} seconds`;
