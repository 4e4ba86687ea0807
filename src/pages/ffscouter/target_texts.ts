import type { FFScouterTarget } from "../../models/ffscouter/targets.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import type { ThemeColorName } from "../../widgets/common/badge.tsx";

const minuteSeconds = 60;
const hourSeconds = 60 * minuteSeconds;
const daySeconds = 24 * hourSeconds;

export const formatBattleScoreEstimate = ({ bsEstimateHuman, bsEstimate }: FFScouterTarget): string | null =>
  bsEstimateHuman || (bsEstimate === null ? null : formatBigNumbers(bsEstimate));

/** Returns the badge color for a fair-fight value. Higher values earn more respect per attack. */
export const getFairFightTone = (fairFight: number): ThemeColorName =>
  fairFight >= 2 ? "green" : fairFight >= 1.5 ? "orange" : "red";

/** Formats an age in seconds, e.g. "5m ago", "3h ago", "12d ago" or "2mo ago". */
export function formatTimeAgo(seconds: number): string {
  if (seconds >= 31 * daySeconds) return `${Math.floor(seconds / daySeconds / 30)}mo ago`;
  if (seconds >= daySeconds) return `${Math.floor(seconds / daySeconds)}d ago`;
  if (seconds >= hourSeconds) return `${Math.floor(seconds / hourSeconds)}h ago`;
  return `${Math.max(0, Math.floor(seconds / minuteSeconds))}m ago`;
}

/** Formats the age of a target's status in seconds, e.g. "just now", "5m ago", "3h ago" or "60d ago". */
export const formatStatusAge = (seconds: number): string =>
  seconds < minuteSeconds
    ? "just now"
    : seconds >= daySeconds
      ? `${Math.floor(seconds / daySeconds)}d ago`
      : formatTimeAgo(seconds);

/** Returns a text and badge color that show whether a target can be attacked now. */
export function getStatusTextAndTone(
  target: FFScouterTarget,
  nowSeconds: number,
): [text: string, tone: ThemeColorName] {
  const { statusState: state, statusUntil, statusColor, statusDescription } = target;
  const untilSeconds = statusUntil ?? 0;
  const secondsLeft = untilSeconds - nowSeconds;
  if (state?.includes("Hospital")) {
    if (untilSeconds < 1) return ["Hospital", "red"];
    if (secondsLeft <= 0) return ["Out of hospital", "green"];
    const minutesText = `${Math.floor((secondsLeft % hourSeconds) / minuteSeconds)}m`;
    return [
      `Hospital (${secondsLeft < hourSeconds ? "" : `${Math.floor(secondsLeft / hourSeconds)}h `}${minutesText})`,
      "red",
    ];
  }
  if (state?.includes("Jail"))
    return [secondsLeft > 0 ? `Jail (${Math.floor(secondsLeft / minuteSeconds)}m)` : "Jail", "orange"];
  if (state?.includes("Federal") || state?.includes("Fallen")) return [state, "red"];
  if (statusColor === "blue") return [statusDescription ?? "Traveling", "blue"];
  return ["OK", "green"];
}
