import Button from "@mui/material/Button";
import type { Pages } from "../../../config/pages.ts";
import { platform } from "../../../platform/platform.ts";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { usePageHandle } from "../../common/page_handle.ts";

/** Tells the user to report bugs of this app to its developers, not in the game's own forum. */
export default function BugForumWarningDialog({ pageForSupportThread }: Pages["BugForumWarningDialog"]) {
  const { close } = usePageHandle();
  const { clientDevice, config } = platform();
  const { support_thread: thread, chat_community: chat } = config.serviceUrls;
  return (
    <KuvoDialog
      title="WARNING"
      onClose={() => close()}
      actions={
        <>
          {thread && (
            <Button
              onClick={() => {
                pageForSupportThread.loadUrl(thread);
                close();
              }}
            >
              Forum Thread
            </Button>
          )}
          {chat && <Button onClick={() => clientDevice.openUrlExternally(chat)}>Discord</Button>}
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      <div style={{ display: "grid", gap: 12, maxHeight: "50vh", overflowY: "scroll" }}>
        <p>Zendra Kuvo is a third-party application, and is not developed by Zendra.</p>
        <p>
          Please do not report Kuvo bugs here, as they will be closed by Zendra staff. Any bugs caused by the app should
          be reported to the developers{(thread ?? chat) && " via one of the buttons at the bottom"}.
        </p>
        <p>
          Make sure that you have tested in your system browser first to see whether the issue persists.
          {(thread ?? chat) && " If you're not sure, reach out to us below."}
        </p>
      </div>
    </KuvoDialog>
  );
}
