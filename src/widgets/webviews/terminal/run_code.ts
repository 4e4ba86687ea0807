import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { unawaited } from "../../../utils/unawaited.ts";

/** Replaces the curly quotes that phone keyboards insert, as they aren't valid in JavaScript. */
export const replaceCurlyQuotes = (code: string) => code.replace(/[“”]/g, '"').replace(/[‘’]/g, "'");

/** Runs code in the web page without waiting for it. Errors appear in the page's console. */
export const runCodeWithoutWaiting = (page: WebViewPage, code: string) => unawaited(page.runScript(code), "terminal");
