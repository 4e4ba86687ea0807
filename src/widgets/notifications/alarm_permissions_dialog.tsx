import { mdiAlarm } from "@mdi/js";
import Button from "@mui/material/Button";
import type { Pages } from "../../config/pages.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";

/** Answers as stored in `exactPermissionDialogShownAndroid`. */
const askNextTimeAnswer = 1;
const neverAskAgainAnswer = 2;

/** Explains why the app needs the permission for exact alarms, on devices that haven't granted it yet. */
export default function AlarmPermissionsDialog({ settingsToStoreAnswerIn }: Pages["AlarmPermissionsDialog"]) {
  const { close } = usePageHandle();
  const closeWithAnswer = (answer: number) => {
    settingsToStoreAnswerIn.exactPermissionDialogShownAndroid = answer;
    close();
  };
  const openSettings = async () => {
    try {
      await platform().notifications.requestExactAlarms();
    } finally {
      closeWithAnswer(neverAskAgainAnswer);
    }
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiAlarm }}
      title="Exact Alarm Permissions"
      closesOnOutsideTap={false}
      onClose={close}
      actions={
        <>
          <Button onClick={() => unawaited(openSettings(), "alarm permission")}>
            Notification
            <br />
            settings
          </Button>
          <Button onClick={() => closeWithAnswer(askNextTimeAnswer)}>
            Remind me
            <br />
            next time
          </Button>
          <Button onClick={() => closeWithAnswer(neverAskAgainAnswer)}>Disregard</Button>
        </>
      }
    >
      <p>
        In order for in-app notifications to work properly, Zendra Kuvo needs permissions to schedule 'exact alarms and
        reminders', including when the app is in the background, completely closed or your phone is in a deep idle or
        sleep state.
      </p>
      <p style={{ marginTop: 12 }}>
        Otherwise, Zendra Kuvo can't guarantee that these manual notifications, which are sometimes scheduled with a few
        seconds of margin, will pop up when you expect them (as your Android system will throttle them down).
      </p>
    </KuvoDialog>
  );
}
