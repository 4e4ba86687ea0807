import { autorun } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Sends the enabled userscripts to the host whenever the scripts or the API key change. Must start after both are
 * loaded, because web pages may still be running with the previous scripts.
 */
export function syncScriptsWithHost() {
  autorun(() => {
    const scripts = find("UserScriptsProvider")?.getPageScripts(the("UserController").apiKey) ?? [];
    unawaited(platform().webViews.setTabScripts(scripts), "scripts in pages");
  });
}
