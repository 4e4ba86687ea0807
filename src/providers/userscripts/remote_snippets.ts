import { observable } from "mobx";
import { isNewerVersion } from "./version_model.ts";

/** A page script of the app that the remote configuration can replace with a newer version. */
export interface BuiltInSnippet {
  /** Version of the built-in script. The remote configuration replaces it only with a newer version. */
  version: string;
  getSource(): string;
}

const builtInPageSnippetsById = new Map<string, BuiltInSnippet>();
const remotePageSnippetOverrides = observable.map<string, { version: string; js: string }>();

/**
 * The app's own page scripts that the remote configuration can replace with newer versions. Other modules register
 * them, because the host loads this file and must not load code for web pages.
 */
export const RemoteSnippets = {
  registerReplaceableBuiltInSnippet(id: string, snippet: BuiltInSnippet) {
    builtInPageSnippetsById.set(id, snippet);
  },

  /** Replaces all remote versions by those in the remote configuration, also for page scripts that register later. */
  applyRemoteConfig(values: Record<string, string>) {
    const remoteIds = Object.keys(values).flatMap((key) => /^snippet_(\w+)_js$/.exec(key)?.[1] ?? []);
    for (const id of new Set([...remotePageSnippetOverrides.keys(), ...remoteIds])) {
      RemoteSnippets.setOverride(id, values[`snippet_${id}_version`] ?? "", values[`snippet_${id}_js`] ?? "");
    }
  },

  /** Sets the remote version of a script. Empty texts remove it. */
  setOverride(id: string, version: string, js: string) {
    if (version.trim() === "" || js.trim() === "") remotePageSnippetOverrides.delete(id);
    else remotePageSnippetOverrides.set(id, { version: version.trim(), js });
  },

  /** Returns whether the remote version of a script is used instead of the built-in one. */
  usingOverride(id: string): boolean {
    const [snippet, override] = [builtInPageSnippetsById.get(id), remotePageSnippetOverrides.get(id)];
    return snippet !== undefined && override !== undefined && isNewerVersion(override.version, snippet.version);
  },

  /** Returns the source code to run, or an empty text for an unknown id. */
  resolve(id: string): string {
    return RemoteSnippets.usingOverride(id)
      ? remotePageSnippetOverrides.get(id)!.js
      : (builtInPageSnippetsById.get(id)?.getSource() ?? "");
  },
};
