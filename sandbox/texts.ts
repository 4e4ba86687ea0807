import { day, hour, minute } from "./times.ts";

export const escapeHtml = (text: string | number) =>
  String(text).replace(/[&<>"']/g, (c) => `&${{ "&": "amp", "<": "lt", ">": "gt", '"': "quot", "'": "#39" }[c]};`);

export const formatDollars = (amount: number) =>
  `${amount < 0 ? "-" : ""}$${Math.abs(Math.round(amount)).toLocaleString("en-US")}`;

const formatCount = (n: number, unit: string) => `${n} ${unit}${n === 1 ? "" : "s"}`;

export function formatAge(seconds: number) {
  if (seconds < hour) return `${formatCount(Math.floor(seconds / minute), "minute")} ago`;
  if (seconds < day) return `${formatCount(Math.floor(seconds / hour), "hour")} ago`;
  return `${formatCount(Math.floor(seconds / day), "day")} ago`;
}

export function formatDuration(seconds: number) {
  const minutes = Math.ceil(seconds / minute);
  return minutes < 60
    ? formatCount(minutes, "min")
    : `${formatCount(Math.floor(minutes / 60), "hr")} ${formatCount(minutes % 60, "min")}`;
}

/** Formats a duration for the game's icons, with all units even if they are zero. */
export const formatIconDuration = (s: number) =>
  `${Math.floor(s / day)} days, ${Math.floor((s % day) / hour)} hours, ${Math.floor((s % hour) / minute)} minutes and ${s % minute} seconds`;
