import type { HostContext } from "../context.ts";
import type { Page } from "./page.ts";

/** A player may take long over a question, but a page must not stand still for ever. */
const patienceMs = 5 * 60_000;

/** Until it is answered, the page behind a dialog stands still. */
export function answerDialogs(context: HostContext, page: Page) {
  page.session.on("Page.javascriptDialogOpening", async ({ type, message, defaultPrompt }) => {
    const dialog = { kind: type, text: message, initial: defaultPrompt ?? "" };
    // Nobody there: a page that is being left may go.
    const standard: { accept: boolean; text?: string } = { accept: type === "beforeunload" };
    const { accept, text } = page.view
      ? await context.ask("webView.dialog", [page.view, dialog], patienceMs, standard)
      : standard;
    page.session.post("Page.handleJavaScriptDialog", { accept, promptText: text });
  });
}
