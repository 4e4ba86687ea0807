import "./web_page_dialog.css";
import { mdiArrowLeft, mdiArrowRight, mdiWebOff } from "@mdi/js";
import Dialog from "@mui/material/Dialog";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { Pages } from "../../../config/pages.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";
import { usePageHandle } from "../../common/page_handle.ts";
import { EmptyMessage } from "../../common/status_messages.tsx";
import { LoadBar } from "../page/load_bar.tsx";
import { PictureView } from "../picture/picture_view.tsx";
import { WebPageOutsideTabsState } from "./web_page_state.ts";

const dialogStyle = { m: 0, width: "calc(100% - 24px)", height: "calc(100% - 32px)", maxWidth: 960, maxHeight: "none" };

/**
 * Shows a web page over the app. Only its button closes it, so that typed text isn't lost by a stray tap. "Back" and
 * Escape only cancel a question of the web page.
 */
const WebPageDialog = observer(({ url, title, closesOnSuccess }: Pages["WebPageDialog"]) => {
  const { close } = usePageHandle<"WebPageDialog">();
  const [page] = useState(
    () => new WebPageOutsideTabsState(url, closesOnSuccess ? { onSuccessWordInHtml: () => close("success") } : {}),
  );
  useEffect(() => page.dispose, [page]);
  const { controller, errorMessage } = page;
  const hasHistoryButtons = !title || closesOnSuccess;
  return (
    <Dialog
      open
      onClose={(_, reason) => reason === "escapeKeyDown" && controller.questions.cancelFirst()}
      slotProps={{ paper: { "aria-label": title ?? "Web page", className: "w-apart", sx: dialogStyle } }}
    >
      {title && <h2 className="k-cut">{title}</h2>}
      <LoadBar page={page} />
      <div>
        {errorMessage === null ? (
          <PictureView
            webViewId={controller.id}
            isShown
            onRefresh={page.reload}
            onLinkOrImageLongPress={() => undefined}
          />
        ) : (
          <EmptyMessage icon={mdiWebOff} text="This page can't be shown">
            <span style={{ whiteSpace: "pre-line" }}>{errorMessage}</span>
          </EmptyMessage>
        )}
      </div>
      <p>
        {hasHistoryButtons && (
          <IconButton icon={mdiArrowLeft} label="Back in the page" onTap={() => unawaited(page.goBack, "back")} />
        )}
        <button type="button" className="k-tap k-grow" onClick={() => close()}>
          CLOSE
        </button>
        {hasHistoryButtons && (
          <IconButton
            icon={mdiArrowRight}
            label="Forward in the page"
            onTap={() => unawaited(page.goForward, "forward")}
          />
        )}
      </p>
    </Dialog>
  );
});
export default WebPageDialog;
