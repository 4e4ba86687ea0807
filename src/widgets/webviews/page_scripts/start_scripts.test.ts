/*
 * Checks which text `getStartScripts` serves for the replaceable `kuvo_api` snippet as overrides
 * come and go.
 */
import { expect, onTestFinished, test } from "vitest";
import { createTestPlatform } from "../../../../host/testing.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { getStartScripts } from "./start_scripts.ts";

test("replaces a script by the server's only if that is newer", async () => {
  // `getStartScripts` reads the bridge settings from `platform()`, so this has to come first.
  const platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  const ownScript = RemoteSnippets.resolve("kuvo_api");
  onTestFinished(() => RemoteSnippets.setOverride("kuvo_api", "", ""));
  const getApiScript = () => getStartScripts().find(({ name }) => name === "__ZendraKuvo_API__")?.source;
  expect(getApiScript()).toBe(ownScript);
  // Equal versions keep the built-in text. Spaces around a version are ignored, while those in the
  // script are kept. A blank script never wins, even with a newer version.
  for (const [version, js, expected] of [
    ["1.0.0", "same()", ownScript],
    [" 1.0.1 ", " newer() ", " newer() "],
    ["1.0.1", " ", ownScript],
  ] as const) {
    RemoteSnippets.setOverride("kuvo_api", version, js);
    expect(getApiScript()).toBe(expected);
  }
  // A high version doesn't help a name that was never registered.
  RemoteSnippets.setOverride("unknown", "9.9.9", "x()");
  expect(RemoteSnippets.resolve("unknown")).toBe("");
});
