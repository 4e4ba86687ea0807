import { setTimeout } from "node:timers/promises";
import { Allowance } from "../../src/utils/allowance.ts";
import type { HostContext } from "../context.ts";
import type { Page } from "./page.ts";

/** A player may take long over a question, but a page must not stand still for ever. */
const patienceMs = 5 * 60_000;
const mostLetters = 10_000;

/**
 * Lets the player answer the page's dialogs. The page stands still meanwhile. `untilCurrent` waits while the player uses
 * another tab.
 */
export function answerDialogs(context: HostContext, page: Page, untilCurrent: () => Promise<void>) {
  const dialogs = new Allowance(10, 20_000);
  /** Counts up when a dialog opens, and when it closes. */
  let turn = 0;
  page.session.on("Page.javascriptDialogClosed", () => void turn++);
  page.session.on("Page.javascriptDialogOpening", async ({ type, message, defaultPrompt, url }) => {
    const ownTurn = ++turn;
    // "beforeunload" answers something that the player or the app has just asked for.
    if (type !== "beforeunload" && page.view) await untilCurrent();
    // The page may have been led to another document meanwhile, which closes the dialog.
    if (ownTurn !== turn || page.isClosed || page.isLost) return;
    const dialog = {
      kind: type,
      text: message.slice(0, mostLetters),
      initial: (defaultPrompt ?? "").slice(0, mostLetters),
      host: URL.canParse(url) ? new URL(url).host : "",
    };
    // A page that no tab shows any more may go, and so may one that asks in a loop.
    const unasked: { accept: boolean; text?: string } = { accept: type === "beforeunload" };
    const isAsked = page.view !== "" && dialogs.take();
    // One that asks in a loop would else keep the host busy as well.
    if (page.view && !isAsked) await setTimeout(1000);
    // Whoever doesn't answer hasn't agreed to lose what they wrote there.
    const { accept, text } = isAsked
      ? await context.ask("webView.dialog", [page.view, dialog], patienceMs, { accept: false })
      : unasked;
    page.session.post("Page.handleJavaScriptDialog", { accept, promptText: text });
  });
}
