/*
 * Summarises a pattern that the caller has already loaded: the likelihood now, the peak hour and a
 * bar for each hour. Only the first of these follows the clock.
 */
import Button from "@mui/material/Button";
import type { FFScouterActivityPattern } from "../../providers/ffscouter/activity_pattern.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { useClockValue } from "../common/use_clock_value.ts";
import { HourlyActivityBars } from "./activity_charts.tsx";

/** Shows at which hours a player is usually active. */
export default function FFScouterActivityDialog({
  pattern,
  playerName,
}: {
  pattern: FFScouterActivityPattern;
  playerName?: string;
}) {
  const { close } = usePageHandle();
  // The pattern's value is a fraction, so 0.456 shows as 46%.
  const onlinePercent = useClockValue(() => Math.round(pattern.valueAt() * 100));
  const hours = pattern.hourly();
  // The index in the list is the hour itself. When several hours share the highest value, the
  // earliest wins: with 0.7 at both 1 and 2, the text says 01:00.
  const peakHour = hours.indexOf(Math.max(...hours));
  return (
    <KuvoDialog
      onClose={close}
      title={playerName ? `${playerName} activity (ZCT)` : "Activity (ZCT)"}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      <p>Now: ~{onlinePercent}% likely active</p>
      <p style={{ marginBottom: 12 }}>Most active around {padToTwoDigits(peakHour)}:00</p>
      <HourlyActivityBars activityByHourOfDay={hours} />
    </KuvoDialog>
  );
}
