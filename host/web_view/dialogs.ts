import { setTimeout } from "node:timers/promises";
import { RateLimiter } from "../../src/utils/rate_limiter.ts";
import type { HostContext } from "../context.ts";
import type { Page } from "./page.ts";

/** Timeout for the user's answer to a dialog, which blocks the page meanwhile. */
const dialogTimeoutMs = 5 * 60_000;
const maxTextLength = 10_000;

/**
 * Shows the page's dialogs to the user. The page is blocked until the answer. `waitWhileOtherTabShown` waits while the
 * user looks at another tab.
 */
export function forwardDialogs(context: HostContext, page: Page, waitWhileOtherTabShown: () => Promise<void>) {
  const dialogRateLimiter = new RateLimiter(10, 20_000);
  /** Increases when a dialog opens and when it closes. */
  let dialogChangeCount = 0;
  /** Whether the client was asked to show the dialog that is open now. */
  let isShownByClient = false;
  page.session.on("Page.javascriptDialogClosed", () => {
    dialogChangeCount++;
    if (isShownByClient) page.emit({ is: "dialogClosed" });
    isShownByClient = false;
  });
  page.session.on("Page.javascriptDialogOpening", async ({ type, message, defaultPrompt, url }) => {
    const countAtOpening = ++dialogChangeCount;
    if (type === "beforeunload" && page.onCloseDecided) {
      // Keeps the page open and running. The client shows the tab, and only then asks the user.
      page.session.post("Page.handleJavaScriptDialog", { accept: false });
      page.onCloseDecided(false);
      return;
    }
    // Dialogs of a hidden tab wait. "beforeunload" doesn't, as the user or the app has just started the navigation that
    // it concerns.
    if (type !== "beforeunload" && page.viewId) await waitWhileOtherTabShown();
    // A navigation may have closed the dialog meanwhile.
    if (countAtOpening !== dialogChangeCount || page.isClosed || page.hasCrashedOrHung) return;
    const dialogRequest = {
      kind: type,
      message: message.slice(0, maxTextLength),
      initial: (defaultPrompt ?? "").slice(0, maxTextLength),
      host: URL.canParse(url) ? new URL(url).host : "",
    };
    // The answer for dialogs that the user doesn't see, as no tab shows the page or the page opens dialogs in a loop.
    // It only allows leaving the page.
    const defaultAnswer: { accept: boolean; typedText?: string } = { accept: type === "beforeunload" };
    const isUserAsked = page.viewId !== "" && dialogRateLimiter.tryAcquire();
    // Slows down a page that opens dialogs in a loop, which would otherwise keep the host busy, too.
    if (page.viewId && !isUserAsked) await setTimeout(1000);
    isShownByClient = isUserAsked;
    // Declines the dialog if the user doesn't respond in time, as accepting could lose unsaved text.
    const { accept, typedText } = isUserAsked
      ? await context.requestFromClient("webView.dialog", [page.viewId, dialogRequest], dialogTimeoutMs, {
          accept: false,
        })
      : defaultAnswer;
    // Ignores the answer to a dialog that has closed meanwhile, as it would answer the page's next one.
    if (countAtOpening !== dialogChangeCount) return;
    page.session.post("Page.handleJavaScriptDialog", { accept, promptText: typedText });
  });
}
