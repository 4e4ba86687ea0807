import { observer } from "mobx-react-lite";
import { useEffect, useState, useSyncExternalStore } from "react";
import { find } from "../../config/registry.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { StaleNotice } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import type { CardProps } from "./cards/card_props.ts";

/** Delay before a message about stale data. Most interruptions are over sooner. */
const staleNoticeDelayMs = 3000;
/** Maximum age of the data before it counts as stale: the refresh every 20 seconds has failed or is late. */
const maxDataAgeMs = 60_000;

const subscribeToNothing = () => () => undefined;

/** Returns whether the connection to the host is lost and being restored. */
function useIsConnectionLost(): boolean {
  const state = find("HostConnection")?.stateStream;
  return useSyncExternalStore(
    state ? (onStoreChange) => state.listenWithCurrentValue(onStoreChange) : subscribeToNothing,
    () => state?.value === "lost",
  );
}

/**
 * Returns why the dashboard's data is stale, or "" if it isn't. `isVisible`: whether the dashboard is visible; a hidden
 * one isn't refreshed.
 */
export function useStaleDataReason(
  { hasValidData, staleDataError, serverTime }: CardProps["page"],
  isVisible: boolean,
): string {
  const isHostLost = useIsConnectionLost();
  const isUpdateLate = useClockValue((now) => now - serverTime.getTime() > maxDataAgeMs) && isVisible;
  const isWaitingForData = isHostLost || isUpdateLate;
  const [hasDelayPassed, setHasDelayPassed] = useState(false);
  useEffect(() => {
    if (!isWaitingForData) return;
    const timer = window.setTimeout(() => setHasDelayPassed(true), staleNoticeDelayMs);
    return () => {
      window.clearTimeout(timer);
      setHasDelayPassed(false);
    };
  }, [isWaitingForData]);
  if (!hasValidData) return "";
  if (isHostLost && hasDelayPassed) return "Connecting to your computer again...";
  if (staleDataError) return `Error: ${staleDataError.zendraErrorDetails}`;
  return isUpdateLate && hasDelayPassed ? "Waiting for the game..." : "";
}

export function formatDataAge(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  if (minutes < 1) return "seconds ago";
  return `${minutes < 60 ? formatCountWithUnit(minutes, "minute") : formatCountWithUnit(Math.floor(minutes / 60), "hour")} ago`;
}

/** Message above the cards: the age of the data, and why there is no newer data. */
export const StaleDataNotice = observer(({ page, reason }: CardProps & { reason: string }) => {
  const { serverTime } = page;
  const ageText = useClockValue((now) => formatDataAge(now - serverTime.getTime()));
  useEffect(() => {
    document.body.classList.add("p-tells-outage");
    return () => document.body.classList.remove("p-tells-outage");
  }, []);
  const { formatHour } = createFormatterForGivenTime(serverTime);
  return (
    <StaleNotice
      text={
        // Screen readers repeat the whole message when a part changes, so they skip the age, which changes each minute.
        <span>
          As of {formatHour}
          <span aria-hidden="true">, {ageText}</span>. {reason}
        </span>
      }
    />
  );
});
