import { platform } from "../../../platform/platform.ts";
import type { StartScript } from "../../../platform/web_views.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { pageScript } from "../../../utils/page_script.ts";
import { bridgeReady } from "./bridge_ready.ts";
import { evaluateJavascript } from "./evaluate_javascript.ts";
import { gmLayer } from "./gm_layer.ts";
import { scriptApi } from "./script_api.ts";
import { tabContext } from "./tab_context.ts";

RemoteSnippets.register("kuvo_api", {
  version: "1.0.0",
  source() {
    const { object, readyEvent } = platform().config.bridge;
    return `${pageScript(bridgeReady, object, readyEvent)}\n${pageScript(scriptApi, object)}`;
  },
});

/** What every page gets before its own scripts and the player's. Running them again in the same page does no harm. */
export function handlerScripts(tabUid: string): StartScript[] {
  const { object, readyEvent } = platform().config.bridge;
  return [
    { group: "__ZendraKuvo_TabContext__", source: pageScript(tabContext, tabUid) },
    { group: "__ZendraKuvo_ReadyEvent__", source: pageScript(bridgeReady, object, readyEvent) },
    { group: "__ZendraKuvo_API__", source: RemoteSnippets.resolve("kuvo_api") },
    { group: "__ZendraKuvo_GM__", source: pageScript(gmLayer) },
    { group: "__ZendraKuvo_EvaluateJavascript__", source: pageScript(evaluateJavascript, object) },
  ];
}
