import { expect, onTestFinished, test } from "vitest";
import { testPlatform } from "../../../../host/testing.ts";
import { RemoteSnippets } from "../../../providers/userscripts/remote_snippets.ts";
import { getStartScripts } from "./start_scripts.ts";

test("replaces a script by the server's only if that is newer", async () => {
  const platform = await testPlatform();
  onTestFinished(() => platform.end());
  const own = RemoteSnippets.resolve("kuvo_api");
  onTestFinished(() => RemoteSnippets.setOverride("kuvo_api", "", ""));
  const api = () => getStartScripts().find(({ name }) => name === "__ZendraKuvo_API__")?.source;
  expect(api()).toBe(own);
  for (const [version, js, expected] of [
    ["1.0.0", "same()", own],
    [" 1.0.1 ", " newer() ", " newer() "],
    ["1.0.1", " ", own],
  ] as const) {
    RemoteSnippets.setOverride("kuvo_api", version, js);
    expect(api()).toBe(expected);
  }
  RemoteSnippets.setOverride("unknown", "9.9.9", "x()");
  expect(RemoteSnippets.resolve("unknown")).toBe("");
});
