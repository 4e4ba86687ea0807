import { when } from "mobx";
import { findPageLoader } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { WebViewEvent, WebViewRequestsToClient } from "../../platform/web_views.ts";

type LoginRequest = Parameters<WebViewRequestsToClient["webView.login"]>[1];
type PageDialog = Parameters<WebViewRequestsToClient["webView.dialog"]>[1];

/** A question about a web page that the user hasn't answered yet. */
interface WebPageQuestion {
  /** The id of the web page's view, or the uid of its tab, with which that id begins. */
  viewIdOrTabUid: string;
  kind: "login" | "dialog" | "closing";
  withdrawal: AbortController;
}

const unansweredQuestions = new Set<WebPageQuestion>();
/** Resolves when all questions so far are answered or withdrawn. */
let lastAnswerPromise: Promise<unknown> = Promise.resolve();

/**
 * Waits until all earlier questions are answered, and then asks by `openDialog`. Different web pages may ask the same,
 * and the user must see which one does. Resolves to undefined if the question is withdrawn.
 */
function askInTurn<T>(
  question: Omit<WebPageQuestion, "withdrawal">,
  openDialog: (withdrawal: AbortController) => Promise<T | undefined>,
): Promise<T | undefined> {
  const withdrawal = new AbortController();
  const unansweredQuestion = { ...question, withdrawal };
  unansweredQuestions.add(unansweredQuestion);
  const answerPromise = lastAnswerPromise
    .then(() => (withdrawal.signal.aborted ? undefined : openDialog(withdrawal)))
    .finally(() => unansweredQuestions.delete(unansweredQuestion));
  lastAnswerPromise = answerPromise.catch(() => undefined);
  return answerPromise;
}

/** Closes the questions about a view's web page, by default all, because the page is gone or has moved on. */
export function withdrawQuestions(viewId: string, kind?: WebPageQuestion["kind"]) {
  for (const question of unansweredQuestions) {
    if (viewId.startsWith(question.viewIdOrTabUid) && (kind ?? question.kind) === question.kind)
      question.withdrawal.abort();
  }
}

/** Withdraws the questions that an event of their web page has made pointless. */
export function withdrawQuestionsAfterEvent(event: WebViewEvent) {
  if (event.is === "dialogClosed") withdrawQuestions(event.viewId, "dialog");
  else if (event.is === "loadStart" || event.is === "rendererGone" || event.is === "closeWindow")
    withdrawQuestions(event.viewId);
}

/** Asks the user for the login that a website requires. */
export async function askForHttpLogin(viewIdOrTabUid: string, request: LoginRequest) {
  const login = await askInTurn({ viewIdOrTabUid, kind: "login" }, ({ signal }) =>
    the("Navigation").openDialog("HttpAuthenticationDialog", request, signal),
  );
  return login ?? null;
}

/** Shows a dialog of a web page's script, or asks whether to leave the web page. */
export async function showPageDialog(viewIdOrTabUid: string, dialog: PageDialog) {
  const response = await askInTurn({ viewIdOrTabUid, kind: "dialog" }, (withdrawal) =>
    dialog.kind === "beforeunload"
      ? askWhetherToLeavePage(viewIdOrTabUid, dialog.host, withdrawal)
      : the("Navigation").openDialog("JavascriptDialog", dialog, withdrawal.signal),
  );
  return response ?? { accept: false };
}

/** Asks whether to close a tab although the user could lose what they have entered there. */
export async function askBeforeClosingTab(tabUid: string, url: string): Promise<boolean> {
  const host = URL.canParse(url) ? new URL(url).host : "";
  const response = await askInTurn({ viewIdOrTabUid: tabUid, kind: "closing" }, async (withdrawal) =>
    the("WebViewProvider").getTabByUid(tabUid) ? askWhetherToLeavePage(tabUid, host, withdrawal) : undefined,
  );
  return response?.accept === true;
}

/**
 * Asks whether to leave a web page, and shows its tab for that, as the question doesn't name it. If another tab comes to
 * the screen, the question disappears and the web page stays.
 */
async function askWhetherToLeavePage(viewIdOrTabUid: string, host: string, withdrawal: AbortController) {
  // Loads the dialog first. Otherwise the user could open another tab before it appears.
  await findPageLoader("JavascriptDialog")?.().catch(() => undefined);
  if (withdrawal.signal.aborted) return undefined;
  const browser = the("WebViewProvider");
  const isOtherTabVisible = () =>
    browser.getTabByUid(viewIdOrTabUid) !== undefined && !browser.isTabUidActive(viewIdOrTabUid);
  const question = {
    kind: "beforeunload",
    message: "",
    initial: "",
    host,
    isUnexpected: isOtherTabVisible(),
  } as const;
  browser.activateTab(browser.tabList.findIndex((tab) => tab.tabUid === viewIdOrTabUid));
  const stopWatchingTabs = when(isOtherTabVisible, () => withdrawal.abort());
  return the("Navigation").openDialog("JavascriptDialog", question, withdrawal.signal).finally(stopWatchingTabs);
}
