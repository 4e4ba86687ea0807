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

const restartAccess = async () => {
  const access = new Access(folder);
  await access.loadTokenHashes();
  return access;
};

test("accepts a one-time code again until its token has been used", async () => {
  const access = await restartAccess();
  const onInvalidated = vi.fn();
  const code = access.createOneTimeCode(onInvalidated);
  const token = (await access.confirmTokenOrExchangeCode(code, ""))!;
  expect(await access.confirmTokenOrExchangeCode(code, "")).toBe(token);
  expect(onInvalidated).not.toHaveBeenCalled();
  expect(access.checkTokenAndCancelCode(token)).toBe(true);
  expect(onInvalidated).toHaveBeenCalledOnce();
  expect(await access.confirmTokenOrExchangeCode(code, "")).toBe(null);

  const restartedAccess = await restartAccess();
  expect(await restartedAccess.confirmTokenOrExchangeCode("", token)).toBe(token);
  const unusedCode = restartedAccess.createOneTimeCode();
  await restartedAccess.signOutAll();
  for (const access of [restartedAccess, await restartAccess()]) {
    expect(access.checkTokenAndCancelCode(token)).toBe(false);
    expect(await access.confirmTokenOrExchangeCode(unusedCode, token)).toBe(null);
  }
});

test("proves with a new value each time that the host knows a browser's token, also after a restart", async () => {
  const access = await restartAccess();
  const token = (await access.confirmTokenOrExchangeCode(access.createOneTimeCode(), ""))!;
  const restartedAccess = await restartAccess();
  const proofs = new Set<string>();
  for (const host of [access, restartedAccess, restartedAccess]) {
    const { tokenId, nonce, expectedProof } = await makeHostChallenge(token);
    expect(await host.getHostProofOrNewToken("", tokenId, nonce)).toBe(expectedProof);
    proofs.add(expectedProof);
    // Neither the token's id nor the proof works as a token.
    expect([host.checkTokenAndCancelCode(tokenId), host.checkTokenAndCancelCode(expectedProof)]).toEqual([
      false,
      false,
    ]);
  }
  expect(proofs.size).toBe(3);

  const unknownChallenge = await makeHostChallenge("unknown");
  expect(await restartedAccess.getHostProofOrNewToken("", unknownChallenge.tokenId, unknownChallenge.nonce)).toBe(null);
  const newToken = await restartedAccess.getHostProofOrNewToken(
    restartedAccess.createOneTimeCode(),
    unknownChallenge.tokenId,
    unknownChallenge.nonce,
  );
  expect(restartedAccess.checkTokenAndCancelCode(newToken!)).toBe(true);
});

test("signs a browser in even if its token can't be stored", async () => {
  const access = await restartAccess();
  mkdirSync(join(folder, "host", "sessions.json.being-written"), { recursive: true });
  const token = await access.confirmTokenOrExchangeCode(access.createOneTimeCode(), "");
  expect(access.checkTokenAndCancelCode(token!)).toBe(true);
});
