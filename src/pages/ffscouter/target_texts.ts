import type { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import type { Tone } from "../../widgets/common/badge.tsx";

const minute = 60;
const hour = 60 * minute;
const day = 24 * hour;

export const formatEstimate = ({ bsEstimateHuman, bsEstimate }: FFScouterTarget): string | null =>
  bsEstimateHuman || (bsEstimate === null ? null : formatBigNumbers(bsEstimate));

/** Returns the color for a fair-fight value. Higher values earn more respect per attack. */
export const getFairFightTone = (fairFight: number): Tone =>
  fairFight >= 2 ? "green" : fairFight >= 1.5 ? "orange" : "red";

/** Formats an age in seconds: "5m ago", "3h ago", "12d ago", "2mo ago". */
export function formatAge(seconds: number): string {
  if (seconds >= 31 * day) return `${Math.floor(seconds / day / 30)}mo ago`;
  if (seconds >= day) return `${Math.floor(seconds / day)}d ago`;
  if (seconds >= hour) return `${Math.floor(seconds / hour)}h ago`;
  return `${Math.max(0, Math.floor(seconds / minute))}m ago`;
}

/** Formats the time since a status was refreshed, in seconds: "just now", "5m ago", "3h ago", "12d ago". */
export const formatRefreshAge = (seconds: number): string =>
  seconds < minute ? "just now" : seconds >= day ? `${Math.floor(seconds / day)}d ago` : formatAge(seconds);

type StatusText = [text: string, tone: Tone];

/** Returns a text and color that show whether a target can be attacked now. */
export function describeStatus(target: FFScouterTarget, nowSeconds: number): StatusText {
  const { statusState: state, statusUntil, statusColor, statusDescription } = target;
  const until = statusUntil ?? 0;
  const secondsLeft = until - nowSeconds;
  if (state?.includes("Hospital")) {
    if (until < 1) return ["Hospital", "red"];
    if (secondsLeft <= 0) return ["Out of hospital", "green"];
    const minutes = `${Math.floor((secondsLeft % hour) / minute)}m`;
    return [`Hospital (${secondsLeft < hour ? "" : `${Math.floor(secondsLeft / hour)}h `}${minutes})`, "red"];
  }
  if (state?.includes("Jail"))
    return [secondsLeft > 0 ? `Jail (${Math.floor(secondsLeft / minute)}m)` : "Jail", "orange"];
  if (state?.includes("Federal") || state?.includes("Fallen")) return [state, "red"];
  if (statusColor === "blue") return [statusDescription ?? "Traveling", "blue"];
  return ["OK", "green"];
}
