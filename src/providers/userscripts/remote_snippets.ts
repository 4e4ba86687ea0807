import { observable } from "mobx";
import { isNewerVersion } from "./version_model.ts";

export interface RemoteSnippet {
  /** Remote configuration must bring a newer one to replace it. */
  version: string;
  source(): string;
}

const registry = new Map<string, RemoteSnippet>();
const overrides = observable.map<string, { version: string; js: string }>();

/**
 * The app's own page scripts that remote configuration may replace by a newer version. They are registered from above,
 * as the code for pages isn't for the host, which knows the providers.
 */
export const RemoteSnippets = {
  register(id: string, snippet: RemoteSnippet) {
    registry.set(id, snippet);
  },

  /** The server's versions, also of scripts that come with the browser and aren't registered yet. */
  configure(values: Record<string, string>) {
    const sent = Object.keys(values).flatMap((key) => /^snippet_(\w+)_js$/.exec(key)?.[1] ?? []);
    for (const id of new Set([...overrides.keys(), ...sent])) {
      RemoteSnippets.setOverride(id, values[`snippet_${id}_version`] ?? "", values[`snippet_${id}_js`] ?? "");
    }
  },

  /** Blank texts take the override away. */
  setOverride(id: string, version: string, js: string) {
    if (version.trim() === "" || js.trim() === "") overrides.delete(id);
    else overrides.set(id, { version: version.trim(), js });
  },

  usingOverride(id: string): boolean {
    const [snippet, override] = [registry.get(id), overrides.get(id)];
    return snippet !== undefined && override !== undefined && isNewerVersion(override.version, snippet.version);
  },

  /** The source to run now; empty for an id that there isn't. */
  resolve(id: string): string {
    return RemoteSnippets.usingOverride(id) ? overrides.get(id)!.js : (registry.get(id)?.source() ?? "");
  },
};
