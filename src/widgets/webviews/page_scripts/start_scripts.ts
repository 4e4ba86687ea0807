/*
 * Builds the scripts that prepare a web page for userscripts. Functions are inserted as source
 * text and run inside the page, so they can't use this module's imports or variables and get what
 * they need as arguments. The API script is looked up by name on each call, which lets a newer
 * override take the place of the text registered here.
 */
import { platform } from "../../../platform/platform.ts";
import type { PageScript } from "../../../platform/web_views.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { createPageScript } from "../../../utils/page_script.ts";
import { defineEvaluateFunctionForUserscripts } from "./evaluate_javascript.ts";
import { createGmFunctions, defineGmFunctions, scriptValuePrefix } from "./gm_functions.ts";
import { createGmRequestFunction } from "./gm_requests.ts";
import { defineKuvoHttpFunctions } from "./http_functions.ts";
import { defineReadyPromise } from "./ready_promise.ts";

RemoteSnippets.registerReplaceableBuiltInSnippet("kuvo_api", {
  version: "1.0.0",
  getSource() {
    const { object, readyEvent } = platform().config.bridge;
    return `${createPageScript(defineReadyPromise, object, readyEvent)}\n${createPageScript(defineKuvoHttpFunctions, object)}`;
  },
});

/** Returns the scripts that run in every web page before its own scripts and the userscripts. */
export function getStartScripts(): PageScript[] {
  const { object, readyEvent } = platform().config.bridge;
  // `kuvo_api` defines the ready promise too. This entry provides it even if an override leaves it
  // out, and `??=` makes the second definition harmless.
  const scripts = {
    __ZendraKuvo_ReadyEvent__: createPageScript(defineReadyPromise, object, readyEvent),
    __ZendraKuvo_API__: RemoteSnippets.resolve("kuvo_api"),
    __ZendraKuvo_GM__: `(${defineGmFunctions})((${createGmFunctions})((${createGmRequestFunction})(${JSON.stringify(object)}), ${JSON.stringify(scriptValuePrefix)}));`,
    __ZendraKuvo_EvaluateJavascript__: createPageScript(defineEvaluateFunctionForUserscripts, object),
  };
  return Object.entries(scripts).map(([name, source]) => ({ name, source, runAt: "start" }));
}
