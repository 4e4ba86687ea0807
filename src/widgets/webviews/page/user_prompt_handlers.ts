import { the } from "../../../config/registry.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";

/** Handles requests of web pages that only the user can answer: an HTTP login and the dialogs of the page's scripts. */
export const httpLoginAndDialogHandlers = {
  "webView.login": async (request) => {
    return (await the("Navigation").openDialog("HttpAuthenticationDialog", request)) ?? null;
  },
  "webView.dialog": async (dialog) => {
    return (await the("Navigation").openDialog("JavascriptDialog", dialog)) ?? { accept: false };
  },
} satisfies WebViewController["engineRequestHandlers"];

/** Shows a tab, and asks whether to close it although the user could lose what they have entered there. */
export async function askBeforeClosingTab(tabUid: string, url: string): Promise<boolean> {
  const browser = the("WebViewProvider");
  browser.activateTab(browser.tabList.findIndex((tab) => tab.tabUid === tabUid));
  const host = URL.canParse(url) ? new URL(url).host : "";
  const question = { kind: "beforeunload", message: "", initial: "", host } as const;
  return (await httpLoginAndDialogHandlers["webView.dialog"](question)).accept;
}
