import { mdiAlarm, mdiTimerOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { useOpenPage } from "../common/open_page.ts";

/**
 * Shows alarms and timers that are ringing. Stays open until the user stops them, here or in the list of notifications.
 */
const RingingDialog = observer(() => {
  const { close } = useOpenPage();
  const alarms = the("RingingAlarms");
  const { ringing } = alarms;
  const isOver = ringing.length === 0;
  useEffect(() => {
    if (isOver) close();
  }, [isOver, close]);
  if (isOver) return null;

  // A new React key opens the dialog again, above an urgent page that has appeared meanwhile. Otherwise the user
  // couldn't reach the "Stop" button.
  const covering = the("Navigation").pages.findLast(({ isUrgent }) => isUrgent)?.id;
  // An alarm and a timer for the same event have the same message.
  const messages = new Set(ringing.map(({ message }) => message));
  const isTimer = ringing.every(({ kind }) => kind === "timer");
  return (
    <KuvoDialog
      key={covering}
      badge={{ path: isTimer ? mdiTimerOutline : mdiAlarm }}
      title={isTimer ? "Time is up" : "Alarm"}
      dismissible={false}
      onClose={alarms.stop}
      actions={
        <Button variant="contained" fullWidth size="large" onClick={alarms.stop}>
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
