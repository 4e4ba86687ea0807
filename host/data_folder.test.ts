/*
 * Exercises the data folder's lock and its readability check on real temporary folders, with a
 * second SQLite connection as the rival host and a child process as the other account.
 */
import { spawnSync } from "node:child_process";
import { chmodSync, chownSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import { createDataFolder, requestLinkOrLockFolder, tryLockDataFolder } from "./data_folder.ts";

test("takes over the data folder when the former host ends during the start", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-folder-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  createDataFolder(folder);
  const formerHostLock = new DatabaseSync(join(folder, "host", "lock"));
  formerHostLock.exec("BEGIN EXCLUSIVE");
  expect(tryLockDataFolder(folder)).toBe(false);
  // The first attempts still find the lock held and no socket answering. Retries follow 200 ms
  // apart, so one soon after 300 ms gets the lock, well within the 10 s limit.
  setTimeout(() => formerHostLock.close(), 300);
  expect(await requestLinkOrLockFolder(folder, { open: false, signOut: false })).toBe(null);
});

test.skipIf(process.platform === "win32")("refuses to start if another account owns files in the data folder", () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-folder-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  createDataFolder(folder);
  const secrets = join(folder, "host", "secrets.json");
  writeFileSync(secrets, "{}");
  // Root can read every file, so the start runs as another user.
  const isRoot = process.getuid?.() === 0;
  // The file itself stays root's, so its mode alone decides whether user 65534 can read it.
  if (isRoot) for (const part of ["", "host"]) chownSync(join(folder, part), 65_534, 65_534);
  const start = () => {
    // Starts inside the data folder, as another user may have no access to its parent folders.
    const script = `import { createDataFolder } from ${JSON.stringify(join(import.meta.dirname, "data_folder.ts"))};
      process.chdir(process.argv[1]);
      if (${isRoot}) process.setuid(65_534);
      createDataFolder(".");`;
    // With "-e" there is no script path, so the folder is argv[1]. An uncaught StartError ends up
    // in stderr.
    return spawnSync(process.execPath, ["--input-type=module", "-e", script, folder], { encoding: "utf8" }).stderr;
  };
  chmodSync(secrets, 0o644);
  expect(start()).toBe("");
  // Mode 000 denies reading even to the owner, which covers runs without root.
  chmodSync(secrets, 0o000);
  expect(start()).toContain(`you may not read ${join("host", "secrets.json")}`);
});
