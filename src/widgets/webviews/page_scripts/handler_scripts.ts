/*
 * Puts together the source texts that give web pages the app's bridge and the userscript
 * functions. Importing the module registers the API as a replaceable snippet, which
 * `handlerScripts` then resolves by the same id.
 */
import { platform } from "../../../platform/platform.ts";
import type { PageScript } from "../../../platform/web_views.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { createPageScript } from "../../../utils/page_script.ts";
import { bridgeReady } from "./bridge_ready.ts";
import { evaluateJavascript } from "./evaluate_javascript.ts";
import { gmLayer } from "./gm_layer.ts";
import { gmRequests } from "./gm_requests.ts";
import { scriptApi } from "./script_api.ts";

RemoteSnippets.register("kuvo_api", {
  version: "1.0.0",
  // The bridge's names are read when the text is requested, not on import.
  source() {
    const { object, readyEvent } = platform().config.bridge;
    return `${createPageScript(bridgeReady, object, readyEvent)}\n${createPageScript(scriptApi, object)}`;
  },
});

/** Returns the scripts that run in every web page before its own scripts and the userscripts. */
export function handlerScripts(): PageScript[] {
  const { object, readyEvent } = platform().config.bridge;
  // A function in a template turns into its source text, so `gmLayer` and `gmRequests` can use
  // nothing from outside themselves; the bridge's name goes in as a quoted argument.
  const scripts = {
    __ZendraKuvo_ReadyEvent__: createPageScript(bridgeReady, object, readyEvent),
    __ZendraKuvo_API__: RemoteSnippets.resolve("kuvo_api"),
    __ZendraKuvo_GM__: `(${gmLayer})((${gmRequests})(${JSON.stringify(object)}));`,
    __ZendraKuvo_EvaluateJavascript__: createPageScript(evaluateJavascript, object),
  };
  return Object.entries(scripts).map(([name, source]) => ({ name, source, at: "start" }));
}
