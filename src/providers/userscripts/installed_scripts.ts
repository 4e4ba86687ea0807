import type { PageScript } from "../../platform/web_views.ts";
import { pageScript } from "../../utils/page_script.ts";

/**
 * Runs on the public site for userscripts. It asks a manager of this name, and in this form, which version the player has
 * of a script, and offers an update in place of an installation.
 */
function tellInstalled(versions: [name: string, version: string][]) {
  const known = new Map(versions);
  const Violentmonkey = { getVersion: async () => null, isInstalled: async (name: string) => known.get(name) };
  Object.defineProperty(window, "external", { configurable: true, value: { Violentmonkey } });
}

export const installedScripts = (scripts: readonly { name: string; version: string }[]): PageScript => ({
  name: "installed scripts",
  source: pageScript(
    tellInstalled,
    scripts.map(({ name, version }) => [name, version]),
  ),
  at: "start",
  matches: ["https://*.greasyfork.org/*"],
});
