import { the } from "../../../config/registry.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";

/** What only the player can answer of a page's questions. */
export const playerAnswers = {
  "webView.login": async (request) => {
    const login = await the("Navigation").ask("HttpAuthenticationDialog", request);
    return (login as { user: string; password: string } | undefined) ?? null;
  },
  "webView.dialog": async (dialog) => {
    const answer = await the("Navigation").ask("PageDialog", dialog);
    return (answer as { accept: boolean; text?: string } | undefined) ?? { accept: false };
  },
} satisfies WebViewController["answers"];
