import { platform } from "../../platform/platform.ts";
import { pageScript } from "../../utils/page_script.ts";
import { bridgeReady } from "./page_scripts/bridge_ready.ts";
import { scriptApi } from "./page_scripts/script_api.ts";
import { isNewerVersion } from "./version_model.ts";

interface RemoteSnippet {
  version: string;
  source(): string;
}

/** The app's own page scripts that remote configuration may replace by a newer version. */
const registry: Record<string, RemoteSnippet> = {
  kuvo_api: {
    version: "1.0.0",
    source() {
      const { object, readyEvent } = platform().config.bridge;
      return `${pageScript(bridgeReady, object, readyEvent)}\n${pageScript(scriptApi, object)}`;
    },
  },
};

const overrides = new Map<string, { version: string; js: string }>();
const snippetOf = (id: string) => (Object.hasOwn(registry, id) ? registry[id] : undefined);

export const RemoteSnippets = {
  ids: Object.keys(registry) as readonly string[],

  /** Blank texts take the override away. */
  setOverride(id: string, version: string, js: string) {
    if (version.trim() === "" || js.trim() === "") overrides.delete(id);
    else overrides.set(id, { version: version.trim(), js });
  },

  usingOverride(id: string): boolean {
    const [snippet, override] = [snippetOf(id), overrides.get(id)];
    return snippet !== undefined && override !== undefined && isNewerVersion(override.version, snippet.version);
  },

  /** The source to run now; empty for an id that there isn't. */
  resolve(id: string): string {
    return RemoteSnippets.usingOverride(id) ? overrides.get(id)!.js : (snippetOf(id)?.source() ?? "");
  },
};
