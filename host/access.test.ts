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

test("accepts a one-time code again until its token has been used", async () => {
  const access = await restarted();
  const gone = vi.fn();
  const code = access.createCode(gone);
  const token = (await access.signIn(code, ""))!;
  expect(await access.signIn(code, "")).toBe(token);
  expect(gone).not.toHaveBeenCalled();
  expect(access.checkToken(token)).toBe(true);
  expect(gone).toHaveBeenCalledOnce();
  expect(await access.signIn(code, "")).toBe(null);

  const later = await restarted();
  expect(await later.signIn("", token)).toBe(token);
  const unused = later.createCode();
  await later.signOutAll();
  for (const access of [later, await restarted()]) {
    expect(access.checkToken(token)).toBe(false);
    expect(await access.signIn(unused, token)).toBe(null);
  }
});

test("proves with a new value each time that the host knows a browser's token, also after a restart", async () => {
  const access = await restarted();
  const token = (await access.signIn(access.createCode(), ""))!;
  const later = await restarted();
  const proofs = new Set<string>();
  for (const host of [access, later, later]) {
    const { tokenId, nonce, proof } = await makeHostChallenge(token);
    expect(await host.answerChallenge("", tokenId, nonce)).toBe(proof);
    proofs.add(proof);
    // Neither the token's id nor the proof works as a token.
    expect([host.checkToken(tokenId), host.checkToken(proof)]).toEqual([false, false]);
  }
  expect(proofs.size).toBe(3);

  const unknown = await makeHostChallenge("unknown");
  expect(await later.answerChallenge("", unknown.tokenId, unknown.nonce)).toBe(null);
  const fresh = await later.answerChallenge(later.createCode(), unknown.tokenId, unknown.nonce);
  expect(later.checkToken(fresh!)).toBe(true);
});

test("signs a browser in even if its token can't be stored", async () => {
  const access = await restarted();
  mkdirSync(join(folder, "host", "sessions.json.being-written"), { recursive: true });
  const token = await access.signIn(access.createCode(), "");
  expect(access.checkToken(token!)).toBe(true);
});
