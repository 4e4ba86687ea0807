import Button from "@mui/material/Button";
import DialogActions from "@mui/material/DialogActions";
import DialogContent from "@mui/material/DialogContent";
import Paper from "@mui/material/Paper";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../../config/registry.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** A web page that needs longer to run a script counts as blocked. */
const maxResponseMs = 1000;
const checkIntervalMs = 1000;

/** Returns whether the web page currently runs no scripts. Always false while `isEnabled` is false. */
function useIsPageBlocked(page: WebViewFullState, isEnabled: boolean): boolean {
  const [isBlocked, setIsBlocked] = useState(false);
  useEffect(() => {
    if (!isEnabled) return;
    let isStopped = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const checkRepeatedly = async () => {
      timer = setTimeout(setIsBlocked, maxResponseMs, true);
      await page.controller?.view.evaluate("0").catch(() => undefined);
      if (isStopped) return;
      clearTimeout(timer);
      setIsBlocked(false);
      timer = setTimeout(() => unawaited(checkRepeatedly, "blocked page"), checkIntervalMs);
    };
    unawaited(checkRepeatedly, "blocked page");
    return () => {
      isStopped = true;
      clearTimeout(timer);
      setIsBlocked(false);
    };
  }, [page, isEnabled]);
  return isBlocked;
}

/**
 * Leads to the question of another tab's web page while that question blocks this web page. Web pages of the same site
 * can share a process, which stands still until the user has answered.
 */
export const BlockedPageNotice = observer(({ page }: { page: WebViewFullState }) => {
  const browser = the("WebViewProvider");
  const askingTabIndex = browser.tabList.findIndex(({ webView }) => webView !== page && webView?.questions.isBlocking);
  const isBlocked = useIsPageBlocked(page, askingTabIndex !== -1 && !page.questions.first);
  const askingTab = browser.tabList[askingTabIndex];
  if (!isBlocked || !askingTab) return null;
  return (
    <div className="k-question" {...getLayoutPartAttribute("movingItem")}>
      <Paper role="alert" elevation={24}>
        <DialogContent sx={{ px: 4, pt: 5, pb: 0, overflowWrap: "anywhere" }}>
          The tab "{askingTab.pageTitle || askingTab.url}" has a question for you. This page waits until you answer it.
        </DialogContent>
        <DialogActions sx={{ px: 2, pt: 3, pb: 2 }}>
          <Button onClick={() => browser.activateTab(askingTabIndex)}>Show the question</Button>
        </DialogActions>
      </Paper>
    </div>
  );
});
