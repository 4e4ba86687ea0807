/*
 * Checks that ending the game session without a running browser edits the saved cookie file
 * directly.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestPlatform } from "../testing.ts";

test("deletes the session from the saved cookies while the browser isn't running", async () => {
  const { folder, config, webViews, end } = await createTestPlatform();
  const { hostname } = new URL(config.gameSite);
  const file = join(folder, "host", "cookies.json");
  // The test hasn't written a cookie file yet, so this call must not fail without one.
  await webViews.endAndForgetGameSession();
  // Each differs from the session cookie in either name or domain, so both must match for
  // deletion.
  const otherFiles = [
    { name: "theme", domain: hostname },
    { name: "PHPSESSID", domain: "elsewhere.example" },
  ];
  mkdirSync(join(folder, "host"), { recursive: true });
  writeFileSync(file, JSON.stringify([{ name: "PHPSESSID", domain: hostname }, ...otherFiles]));
  await webViews.endAndForgetGameSession();
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual(otherFiles);
  await end();
});
