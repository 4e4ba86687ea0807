import { the } from "../../../config/registry.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";

/** What only the player can answer of a page's questions. */
export const playerAnswers = {
  "webView.login": async (request) => {
    return (await the("Navigation").ask("HttpAuthenticationDialog", request)) ?? null;
  },
  "webView.dialog": async (dialog) => {
    return (await the("Navigation").ask("PageDialog", dialog)) ?? { accept: false };
  },
} satisfies WebViewController["answers"];
