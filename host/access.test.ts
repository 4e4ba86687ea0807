import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { makeHostChallenge } from "../src/platform/host_proof.ts";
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

test("the host proves with a new proof each time that it knows a browser's token, also after a restart", async () => {
  const access = await restarted();
  const token = (await access.letIn(access.newCode(), ""))!;
  const later = await restarted();
  const proofs = new Set<string>();
  for (const host of [access, later, later]) {
    const { tokenId, nonce, proof } = await makeHostChallenge(token);
    expect(await host.answerChallenge("", tokenId, nonce)).toBe(proof);
    proofs.add(proof);
    // What a listener learns lets nobody in.
    expect([host.accepts(tokenId), host.accepts(proof)]).toEqual([false, false]);
  }
  expect(proofs.size).toBe(3);

  const unknown = await makeHostChallenge("unknown");
  expect(await later.answerChallenge("", unknown.tokenId, unknown.nonce)).toBe(null);
  const fresh = await later.answerChallenge(later.newCode(), unknown.tokenId, unknown.nonce);
  expect(later.accepts(fresh!)).toBe(true);
});

test("a browser is let in although its token can't be stored", async () => {
  const access = await restarted();
  mkdirSync(join(folder, "host", "sessions.json.being-written"), { recursive: true });
  const token = await access.letIn(access.newCode(), "");
  expect(access.accepts(token!)).toBe(true);
});
