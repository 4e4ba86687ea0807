import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";

/** A phone's keyboard writes quotes that no script knows. */
export const withPlainQuotes = (code: string) => code.replace(/[“”]/g, '"').replace(/[‘’]/g, "'");

/** Runs it in the page. Nobody waits: what goes wrong there stands in the page's console. */
export const runCode = (page: WebViewPage, code: string) => unawaited(page.runScript(code), "terminal");
