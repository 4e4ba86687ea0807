import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import { lockFolder, prepareFolder, wayIntoRunning } from "./data_folder.ts";

test("a start that comes while the former host still ends waits for it and takes its place", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-folder-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  prepareFolder(folder);
  const former = new DatabaseSync(join(folder, "host", "lock"));
  former.exec("BEGIN EXCLUSIVE");
  expect(lockFolder(folder)).toBe(false);
  setTimeout(() => former.close(), 300);
  expect(await wayIntoRunning(folder, { open: false, signOut: false })).toBe(null);
});
