import type { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import type { Tone } from "../../widgets/common/badge.tsx";

const minute = 60;
const hour = 60 * minute;
const day = 24 * hour;

export const formatEstimate = ({ bsEstimateHuman, bsEstimate }: FFScouterTarget): string | null =>
  bsEstimateHuman || (bsEstimate === null ? null : formatBigNumbers(bsEstimate));

/** The fairer, the more respect an attack brings. */
export const getFairFightTone = (fairFight: number): Tone =>
  fairFight >= 2 ? "green" : fairFight >= 1.5 ? "orange" : "red";

/** "5m ago", "3h ago", "12d ago", "2mo ago" */
export function formatAge(seconds: number): string {
  if (seconds >= 31 * day) return `${Math.floor(seconds / day / 30)}mo ago`;
  if (seconds >= day) return `${Math.floor(seconds / day)}d ago`;
  if (seconds >= hour) return `${Math.floor(seconds / hour)}h ago`;
  return `${Math.max(0, Math.floor(seconds / minute))}m ago`;
}

/** The same for what was asked of the game, which is never that old. */
export const formatRefreshAge = (seconds: number): string =>
  seconds < minute ? "just now" : seconds >= day ? `${Math.floor(seconds / day)}d ago` : formatAge(seconds);

type StatusText = [text: string, tone: Tone];

/** Whether somebody can be attacked now, as far as it is known. */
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
