import type { PageScript } from "../../platform/web_views.ts";
import { createPageScript } from "../../utils/page_script.ts";

/**
 * Page script for the public userscript site. Provides the object through which the site asks a userscript manager for
 * installed versions, so that it offers an update instead of an installation.
 */
function exposeInstalledVersionsToScriptSite(versions: [name: string, version: string][]) {
  const versionsByName = new Map(versions);
  const Violentmonkey = { getVersion: async () => null, isInstalled: async (name: string) => versionsByName.get(name) };
  Object.defineProperty(window, "external", { configurable: true, value: { Violentmonkey } });
}

export const createInstalledVersionsPageScript = (
  scripts: readonly { name: string; version: string }[],
): PageScript => ({
  name: "installed scripts",
  source: createPageScript(
    exposeInstalledVersionsToScriptSite,
    scripts.map(({ name, version }) => [name, version]),
  ),
  runAt: "start",
  matches: ["https://*.greasyfork.org/*"],
});
