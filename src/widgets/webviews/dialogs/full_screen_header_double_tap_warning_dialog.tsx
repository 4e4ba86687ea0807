import { mdiAlert } from "@mdi/js";
import Button from "@mui/material/Button";
import { useCountdown } from "../../common/explanation_dialog.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { usePageHandle } from "../../common/page_handle.ts";

/**
 * Asks whether a double tap on the game's header should really no longer end full screen. Closes with true if the user
 * confirms, which is possible after a countdown, so that they read the text.
 */
export default function FullScreenHeaderDoubleTapWarningDialog() {
  const { close } = usePageHandle<"FullScreenHeaderDoubleTapWarningDialog">();
  const secondsLeft = useCountdown(8);
  return (
    <KuvoDialog
      badge={{ icon: mdiAlert }}
      title="Warning!"
      closesOnOutsideTap={false}
      onClose={() => close(false)}
      actions={
        <>
          <Button onClick={() => close(false)}>Cancel</Button>
          <Button color="warning" disabled={secondsLeft > 0} onClick={() => close(true)}>
            {secondsLeft > 0 ? `Disable (${secondsLeft})` : "Disable"}
          </Button>
        </>
      }
    >
      <div style={{ display: "grid", gap: 12 }}>
        <p>You are about to disable the double-tap on Zendra's header bar as a method to exit full screen mode.</p>
        <p>Please make sure you have at least one other way to exit full screen mode, such as:</p>
        <p>
          • Long-pressing the ellipsis (...) button in the tab bar
          <br />• Using the Floating Action Button
          <br />• Swiping down from the top of the screen (device-dependent)
        </p>
        <p>
          If you don't have any of these alternatives configured, you could get stuck in full screen mode and may need
          to restart or reinstall the app!
        </p>
      </div>
    </KuvoDialog>
  );
}
