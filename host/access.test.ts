import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Access } from "./access.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-access-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const restarted = async () => {
  const access = new Access(folder);
  await access.load();
  return access;
};

test("a code lets one browser in, again if the answer was lost, and nobody once that has used its token", async () => {
  const access = await restarted();
  const gone = vi.fn();
  const code = access.newCode(gone);
  const token = (await access.letIn(code, ""))!;
  expect(await access.letIn(code, "")).toBe(token);
  expect(gone).not.toHaveBeenCalled();
  expect(access.accepts(token)).toBe(true);
  expect(gone).toHaveBeenCalledOnce();
  expect(await access.letIn(code, "")).toBe(null);

  const later = await restarted();
  expect(await later.letIn("", token)).toBe(token);
  const unused = later.newCode();
  await later.withdraw();
  for (const access of [later, await restarted()]) {
    expect(access.accepts(token)).toBe(false);
    expect(await access.letIn(unused, token)).toBe(null);
  }
});

test("a browser is let in although its token can't be stored", async () => {
  const access = await restarted();
  mkdirSync(join(folder, "host", "sessions.json.being-written"), { recursive: true });
  const token = await access.letIn(access.newCode(), "");
  expect(access.accepts(token!)).toBe(true);
});
