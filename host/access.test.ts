import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createProofText, makeHostChallenge } from "../src/platform/host_proof.ts";
import { Access, hashTokenToBrowserId } from "./access.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-access-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const onBrowserMoved = vi.fn();
const restartAccess = async () => {
  const access = new Access(folder, onBrowserMoved);
  await access.load();
  return access;
};

const hostOrigin = "http://localhost:9000";

/** Makes the challenge of a page at `pageOrigin`. `getProof` returns the answer of the host at `hostOrigin`. */
async function challengeHost(access: Access, secrets: string[], pageOrigin = hostOrigin) {
  const { requestText, secretsByExpectedProof } = await makeHostChallenge(secrets, pageOrigin);
  const [nonce = "", ...secretIds] = requestText.split(" ");
  const getProof = () => access.getHostProof(secretIds, createProofText(nonce, hostOrigin));
  return { secretIds, secretsByExpectedProof, getProof };
}

test("accepts a one-time code again until its token has been used", async () => {
  const access = await restartAccess();
  const onInvalidated = vi.fn();
  const code = access.createOneTimeCode(onInvalidated);
  const token = (await access.exchangeOneTimeCode(code))!;
  expect(await access.exchangeOneTimeCode(code)).toBe(token);
  expect(onInvalidated).not.toHaveBeenCalled();
  expect(access.checkTokenAndCancelCode(token)).toBe(true);
  expect(onInvalidated).toHaveBeenCalledOnce();
  expect(await access.exchangeOneTimeCode(code)).toBe(null);

  const restartedAccess = await restartAccess();
  expect(restartedAccess.checkTokenAndCancelCode(token)).toBe(true);
  const unusedCodes = [restartedAccess.createOneTimeCode(), restartedAccess.createCodeForMovedBrowser("phone")];
  await restartedAccess.signOutAll();
  for (const access of [restartedAccess, await restartAccess()]) {
    expect(access.checkTokenAndCancelCode(token)).toBe(false);
    for (const code of unusedCodes) expect(await access.exchangeOneTimeCode(code)).toBe(null);
  }
});

test("accepts the code for a moved browser once and for a day, also after restarts", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const access = await restartAccess();
  const [usedCode, unusedCode] = ["phone", "tablet"].map((id) => access.createCodeForMovedBrowser(id)) as [
    string,
    string,
  ];
  const storedCodesPath = join(folder, "host", "sign_in_codes.json");
  const readStoredCodes = () => readFileSync(storedCodesPath, "utf8");
  await expect.poll(readStoredCodes).toContain("tablet");
  expect(readStoredCodes()).not.toContain(usedCode);

  const restartedAccess = await restartAccess();
  const token = (await restartedAccess.exchangeOneTimeCode(usedCode))!;
  // The host restarts before the browser has used its token.
  expect(await (await restartAccess()).exchangeOneTimeCode(usedCode)).toBe(null);
  expect(restartedAccess.checkTokenAndCancelCode(token)).toBe(true);
  expect(onBrowserMoved.mock.calls).toEqual([["phone", hashTokenToBrowserId(token)]]);

  vi.setSystemTime(Date.now() + 86_400_000);
  const accessOnNextDay = await restartAccess();
  await expect.poll(() => accessOnNextDay.exchangeOneTimeCode(unusedCode)).toBe(null);
});

test("proves with a new value each time that the host knows a browser's token, also after a restart", async () => {
  const access = await restartAccess();
  const token = (await access.exchangeOneTimeCode(access.createOneTimeCode()))!;
  const restartedAccess = await restartAccess();
  const proofs = new Set<string>();
  for (const host of [access, restartedAccess, restartedAccess]) {
    const { secretIds, secretsByExpectedProof, getProof } = await challengeHost(host, [token]);
    const proof = getProof()!;
    expect(secretsByExpectedProof.get(proof)).toBe(token);
    proofs.add(proof);
    // Neither the token's id nor the proof works as a token.
    expect([...secretIds, proof].filter((text) => host.checkTokenAndCancelCode(text))).toEqual([]);
  }
  expect(proofs.size).toBe(3);
  expect((await challengeHost(restartedAccess, ["unknown"])).getProof()).toBe(null);
  // A proof for the host's address is worthless for a page at another address.
  const otherPage = await challengeHost(restartedAccess, [token], "http://localhost:8377");
  expect(otherPage.secretsByExpectedProof.get(otherPage.getProof()!)).toBe(undefined);
});

test("proves that it knows a one-time code, and cancels the code of a browser that has a token", async () => {
  const access = await restartAccess();
  const code = access.createOneTimeCode();
  const newBrowser = await challengeHost(access, ["unknown", code]);
  expect(newBrowser.secretsByExpectedProof.get(newBrowser.getProof()!)).toBe(code);
  const token = (await access.exchangeOneTimeCode(code))!;
  const unneededCode = access.createOneTimeCode();
  const signedInBrowser = await challengeHost(access, [token, unneededCode]);
  expect(signedInBrowser.secretsByExpectedProof.get(signedInBrowser.getProof()!)).toBe(token);
  expect(await access.exchangeOneTimeCode(unneededCode)).toBe(null);
});

test("signs a browser in even if its token can't be stored", async () => {
  const access = await restartAccess();
  mkdirSync(join(folder, "host", "sessions.json.being-written"), { recursive: true });
  const token = await access.exchangeOneTimeCode(access.createOneTimeCode());
  expect(access.checkTokenAndCancelCode(token!)).toBe(true);
});
