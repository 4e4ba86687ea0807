import { autorun } from "mobx";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { computeChecksum } from "../../utils/checksum.ts";
import { unawaited } from "../../utils/unawaited.ts";

/**
 * Sends the enabled userscripts to the host whenever the scripts or the API key have changed, also since an earlier
 * client sent them. Call this after both are loaded: an incomplete list would replace the scripts of web pages that are
 * still open from before a reload.
 */
export async function startSendingScriptsToHost() {
  const { webViews } = platform();
  // Without an answer, the scripts are sent.
  let checksumInHost = await webViews.getChecksumOfScriptsOfAllTabs().catch(() => null);
  autorun(() => {
    const scripts = find("UserScriptsProvider")?.getAppAndEnabledUserScripts(the("UserController").apiKey) ?? [];
    const checksum = computeChecksum(JSON.stringify(scripts));
    if (checksum === checksumInHost) return;
    checksumInHost = checksum;
    unawaited(webViews.setScriptsOfAllTabs(scripts), "scripts in pages");
  });
}
