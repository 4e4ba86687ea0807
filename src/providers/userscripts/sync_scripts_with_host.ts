import { autorun } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Sends the enabled userscripts to the host, now and whenever the scripts or the API key change. Call this after both
 * are loaded: an incomplete list would replace the scripts of web pages that are still open from before a reload.
 */
export function startSendingScriptsToHost() {
  autorun(() => {
    const scripts = find("UserScriptsProvider")?.getAppAndEnabledUserScripts(the("UserController").apiKey) ?? [];
    unawaited(platform().webViews.setScriptsOfAllTabs(scripts), "scripts in pages");
  });
}
