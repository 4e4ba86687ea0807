import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { TimeFormatter } from "../../services/time_formatter.ts";
import { counted } from "../../utils/numbers.ts";
import { useHostIsLost } from "../../widgets/common/link_notice.tsx";
import { Stale } from "../../widgets/common/states.tsx";
import { useOnClock } from "../../widgets/common/use_now.ts";
import type { CardProps } from "./cards/card_props.ts";

/** A line that breaks is mostly back at once. */
const patienceMs = 3000;

/** Why the figures on the page grow old; empty: they don't. */
export function useOutage({ goodData, outage }: CardProps["page"]): string {
  const isLost = useHostIsLost();
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!isLost) return;
    const timer = window.setTimeout(() => setLasts(true), patienceMs);
    return () => {
      window.clearTimeout(timer);
      setLasts(false);
    };
  }, [isLost]);
  if (!goodData) return "";
  if (isLost && lasts) return "Connecting to your computer again...";
  return outage ? `Error: ${outage.zendraErrorDetails}` : "";
}

export function age(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  if (minutes < 1) return "less than a minute ago";
  return `${minutes < 60 ? counted(minutes, "minute") : counted(Math.floor(minutes / 60), "hour")} ago`;
}

/** How old the last figures are, and why there are no newer ones. */
export const Outage = observer(({ page, reason }: CardProps & { reason: string }) => {
  const { currentTimeFormat, currentTimeZone } = the("SettingsProvider");
  const { serverTime } = page;
  const old = useOnClock((now) => age(now - serverTime.getTime()));
  useEffect(() => {
    document.body.classList.add("p-tells-outage");
    return () => document.body.classList.remove("p-tells-outage");
  }, []);
  const { formatHour } = new TimeFormatter(serverTime, currentTimeFormat, currentTimeZone);
  return <Stale text={`As of ${formatHour}, ${old}. ${reason}`} />;
});
