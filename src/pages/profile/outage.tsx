import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { playerTime } from "../../providers/player_time.ts";
import { counted } from "../../utils/numbers.ts";
import { useHostIsLost } from "../../widgets/common/link_notice.tsx";
import { Stale } from "../../widgets/common/states.tsx";
import { useOnClock } from "../../widgets/common/use_now.ts";
import type { CardProps } from "./cards/card_props.ts";

/** A line that breaks is mostly back at once, and so is the game's answer when the player comes back to the page. */
const patienceMs = 3000;
/** Older figures have missed their next reading. */
const oldMs = 60_000;

/** Why the figures on the page grow old; empty: they don't. While nobody sees them the game is asked nothing. */
export function useOutage({ goodData, outage, serverTime }: CardProps["page"], isSeen: boolean): string {
  const isLost = useHostIsLost();
  const isLate = useOnClock((now) => now - serverTime.getTime() > oldMs) && isSeen;
  const isWaiting = isLost || isLate;
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = window.setTimeout(() => setLasts(true), patienceMs);
    return () => {
      window.clearTimeout(timer);
      setLasts(false);
    };
  }, [isWaiting]);
  if (!goodData) return "";
  if (isLost && lasts) return "Connecting to your computer again...";
  if (outage) return `Error: ${outage.zendraErrorDetails}`;
  return isLate && lasts ? "Waiting for the game..." : "";
}

export function age(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  if (minutes < 1) return "seconds ago";
  return `${minutes < 60 ? counted(minutes, "minute") : counted(Math.floor(minutes / 60), "hour")} ago`;
}

/** How old the last figures are, and why there are no newer ones. */
export const Outage = observer(({ page, reason }: CardProps & { reason: string }) => {
  const { serverTime } = page;
  const old = useOnClock((now) => age(now - serverTime.getTime()));
  useEffect(() => {
    document.body.classList.add("p-tells-outage");
    return () => document.body.classList.remove("p-tells-outage");
  }, []);
  const { formatHour } = playerTime(serverTime);
  return (
    <Stale
      text={
        // Screen readers tell all of it anew when a part changes, and this one does each minute.
        <span>
          As of {formatHour}
          <span aria-hidden="true">, {old}</span>. {reason}
        </span>
      }
    />
  );
});
