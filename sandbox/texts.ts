import { day, hour, minute } from "./times.ts";

export const escapeHtml = (text: string | number) =>
  String(text).replace(/[&<>"']/g, (c) => `&${{ "&": "amp", "<": "lt", ">": "gt", '"': "quot", "'": "#39" }[c]};`);

export const dollars = (amount: number) =>
  `${amount < 0 ? "-" : ""}$${Math.abs(Math.round(amount)).toLocaleString("en-US")}`;

const plural = (n: number, unit: string) => `${n} ${unit}${n === 1 ? "" : "s"}`;

export function agoText(seconds: number) {
  if (seconds < hour) return `${plural(Math.floor(seconds / minute), "minute")} ago`;
  if (seconds < day) return `${plural(Math.floor(seconds / hour), "hour")} ago`;
  return `${plural(Math.floor(seconds / day), "day")} ago`;
}

export function spanText(seconds: number) {
  const minutes = Math.ceil(seconds / minute);
  return minutes < 60
    ? plural(minutes, "min")
    : `${plural(Math.floor(minutes / 60), "hr")} ${plural(minutes % 60, "min")}`;
}

/** As the game's icons count: every unit is there, also when it is zero. */
export const iconSpan = (s: number) =>
  `${Math.floor(s / day)} days, ${Math.floor((s % day) / hour)} hours, ${Math.floor((s % hour) / minute)} minutes and ${s % minute} seconds`;
