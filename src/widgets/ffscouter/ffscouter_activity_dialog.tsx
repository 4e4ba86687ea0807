import Button from "@mui/material/Button";
import type { FFScouterActivityPattern } from "../../providers/ffscouter/activity_pattern.ts";
import { twoDigits } from "../../utils/numbers.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";
import { useClockValue } from "../common/use_clock_value.ts";
import { HourlyActivityBars } from "./activity_charts.tsx";

/** Shows at which hours a player is usually active. */
export default function FFScouterActivityDialog({
  pattern,
  name,
}: {
  pattern: FFScouterActivityPattern;
  name?: string;
}) {
  const { close } = useOpenPage();
  const onlinePercent = useClockValue(() => Math.round(pattern.valueAt() * 100));
  const hours = pattern.hourly();
  const peakHour = hours.indexOf(Math.max(...hours));
  return (
    <KuvoDialog
      onClose={close}
      title={name ? `${name} activity (ZCT)` : "Activity (ZCT)"}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      <p>Now: ~{onlinePercent}% likely active</p>
      <p style={{ marginBottom: 12 }}>Most active around {twoDigits(peakHour)}:00</p>
      <HourlyActivityBars hours={hours} />
    </KuvoDialog>
  );
}
