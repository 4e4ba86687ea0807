import { mdiAlarm, mdiTimerOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { isBrowserOverApp } from "../common/use_is_page_visible.ts";

/**
 * Shows alarms and timers that are ringing. Stays open until the user stops them, here or in the list of notifications.
 */
const RingingDialog = observer(() => {
  const { close } = usePageHandle();
  const alarms = the("RingingAlarms");
  const { ringingAlarms } = alarms;
  const hasStoppedRinging = ringingAlarms.length === 0;
  useEffect(() => {
    if (hasStoppedRinging) close();
  }, [hasStoppedRinging, close]);
  if (hasStoppedRinging) return null;

  // The topmost page that covers dialogs, and whether the browser hides it. As a React key, a change opens this dialog
  // again above that page, so that the user can reach the "Stop" button, and Escape stops the alarm.
  const coveringPageId = the("Navigation").pages.findLast(({ coversDialogs }) => coversDialogs)?.id;
  const coveringPageKey = coveringPageId && `${coveringPageId} ${isBrowserOverApp()}`;
  // Shows each message once, because an alarm and a timer for the same event have the same message.
  const messages = new Set(ringingAlarms.map(({ message }) => message));
  const hasOnlyTimers = ringingAlarms.every(({ kind }) => kind === "timer");
  return (
    <KuvoDialog
      key={coveringPageKey}
      badge={{ icon: hasOnlyTimers ? mdiTimerOutline : mdiAlarm }}
      title={hasOnlyTimers ? "Time is up" : "Alarm"}
      closesOnOutsideTap={false}
      onClose={alarms.stopAllAlarms}
      actions={
        <Button variant="contained" fullWidth size="large" onClick={alarms.stopAllAlarms}>
          Stop
        </Button>
      }
    >
      {[...messages].map((message) => (
        <p
          key={message}
          style={{ textAlign: "center", fontSize: "1.25rem", fontWeight: 700, overflowWrap: "anywhere" }}
        >
          {message}
        </p>
      ))}
    </KuvoDialog>
  );
});

export default RingingDialog;
