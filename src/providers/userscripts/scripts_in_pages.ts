import { autorun } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * From now on the browser's pages have the scripts that the player has on, with the player's present key. It begins when
 * both are loaded: pages may have gone on in the host with those of before.
 */
export function keepScriptsInPages() {
  autorun(() => {
    const scripts = find("UserScriptsProvider")?.scriptsForPages(the("UserController").apiKey) ?? [];
    unawaited(platform().webViews.setScripts(scripts), "scripts in pages");
  });
}
