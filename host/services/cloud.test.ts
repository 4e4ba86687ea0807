import type { ServerResponse } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { handleCloud } from "../../sandbox/cloud/local_cloud.ts";
import { startCloud, type TestCloud } from "../../sandbox/cloud/testing.ts";
import type { CloudFields, CloudUser } from "../../src/platform/cloud.ts";
import { clock, ticker } from "../../src/utils/clock.ts";
import { startBackgroundWork } from "../background.ts";
import { type TestOptions, type TestPlatform, createTestPlatform } from "../testing.ts";

let cloud: TestCloud;
let device: TestPlatform;
const start = (options: TestOptions = {}) => createTestPlatform({ localGame: cloud.game, ...options });

beforeEach(async () => {
  cloud = await startCloud();
  device = await start();
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});

const respond = (response: ServerResponse, code: number, text: string) => {
  response.writeHead(code).end(text);
  return true;
};
const refusal = (message: string) => JSON.stringify({ error: { code: 400, message } });

test("creates one user for simultaneous sign-ins and keeps that user after a restart", async () => {
  const [first, second] = await Promise.all([device.cloud.signInAnonymously(), device.cloud.signInAnonymously()]);
  expect(second).toEqual(first);
  await device.cloud.writeDocument("players", first.uid, { level: 3 }, "set");

  const restartedHost = await start({ folder: device.folder });
  expect(await restartedHost.cloud.currentUser()).toEqual(first);
  expect(await restartedHost.cloud.readDocument("players", first.uid)).toEqual({ level: 3 });
  await restartedHost.end();
});

test("keeps the user unless the server says that the user no longer exists", async () => {
  const user = await device.cloud.signInAnonymously();
  const restartedHost = await start({ folder: device.folder });
  const users: (CloudUser | null)[] = [];
  restartedHost.on("cloud.user", (now) => users.push(now));
  const refresh = (code: number, text: string) => {
    cloud.interceptRequest = (request, response) =>
      request.url!.includes("securetoken") && respond(response, code, text);
    return restartedHost.cloud.readDocument("players", user.uid);
  };
  for (const [code, text] of [
    [500, refusal("INTERNAL")],
    [429, refusal("TOO_MANY_ATTEMPTS_TRY_LATER")],
    [502, "<html>Bad gateway</html>"],
    [400, refusal("TOKEN_EXPIRED")],
  ] as const) {
    await expect(refresh(code, text)).rejects.toThrow();
    expect(await restartedHost.cloud.currentUser()).toEqual(user);
  }
  await expect(refresh(400, refusal("INVALID_REFRESH_TOKEN"))).rejects.toThrow("INVALID_REFRESH_TOKEN");
  expect(await restartedHost.cloud.currentUser()).toBeNull();
  expect(users).toEqual([null]);
  await restartedHost.end();
});

test("renews a token before it expires, and once after a refusal", async () => {
  const refreshes = () => cloud.requestedPaths.filter((path) => path.includes("securetoken")).length;
  const { uid } = await device.cloud.signInAnonymously();
  await device.cloud.readDocument("players", uid);
  expect(refreshes()).toBe(0);

  let refused = 0;
  cloud.interceptRequest = (request, response) =>
    request.url!.includes("batchGet") &&
    refused++ === 0 &&
    respond(response, 401, JSON.stringify({ error: { code: 401, status: "UNAUTHENTICATED" } }));
  expect(await device.cloud.readDocument("players", uid)).toBeNull();
  expect(refreshes()).toBe(1);

  // Valid for 20 s, which is too short to start a request.
  cloud.state.options.tokenSeconds = 20;
  const restartedHost = await start({ folder: device.folder });
  await restartedHost.cloud.readDocument("players", uid);
  await restartedHost.cloud.readDocument("players", uid);
  expect(refreshes()).toBe(3);
  await restartedHost.end();
});

test("stores every type of value, and supports each way of writing", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const read = () => device.cloud.readDocument("players", uid);
  expect(await read()).toBeNull();
  await expect(device.cloud.writeDocument("players", uid, { a: 1 }, "update")).rejects.toMatchObject({
    kind: "missing",
  });
  const all = {
    text: "ü / `x`",
    on: false,
    none: null,
    time: 1_766_620_800_123,
    half: 1.5,
    day: new Date(0),
    list: [1, "b", { c: true }],
    empty: {},
    restocks: { "jap-Xyz Plushie 100%": 1, "a.b`c": 2 },
  };
  await device.cloud.writeDocument("players", uid, all, "set");
  expect(await read()).toEqual(all);

  await device.cloud.writeDocument("players", uid, { restocks: { "a.b`c": 3, d: 4 }, on: true }, "merge");
  const restocks = { "jap-Xyz Plushie 100%": 1, "a.b`c": 3, d: 4 };
  expect(await read()).toEqual({ ...all, on: true, restocks });
  await device.cloud.writeDocument("players", uid, { restocks: { e: 5 } }, "update");
  expect(await read()).toEqual({ ...all, on: true, restocks: { e: 5 } });
  const entries = (restocks: CloudFields) =>
    device.cloud.writeDocument("players", uid, { restocks, on: false }, "entries");
  await entries({ "jap-Tea (50%)": 6 });
  await entries({ e: null, none: null });
  expect(await read()).toEqual({ ...all, on: false, restocks: { "jap-Tea (50%)": 6 } });
  await device.cloud.deleteDocument("players", uid);
  expect(await read()).toBeNull();
  await expect(entries({ e: 1 })).rejects.toMatchObject({ kind: "missing" });
});

test("runs operations on a document in call order, and before the user signs out", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const write = (level: number) => device.cloud.writeDocument("players", uid, { level }, "merge");
  const delayedRequests: (() => void)[] = [];
  cloud.interceptRequest = (request, response) => {
    cloud.interceptRequest = undefined;
    delayedRequests.push(() => void handleCloud(request, response, cloud.state));
    return true;
  };
  const done = Promise.all([write(1), write(2), device.cloud.readDocument("players", uid), write(3)]);
  const signedOut = Promise.all([device.cloud.deleteDocument("players", uid), device.cloud.signOut()]);
  const next = device.cloud.signInAnonymously();
  await vi.waitFor(() => expect(delayedRequests).toHaveLength(1));
  delayedRequests[0]!();
  expect((await done)[2]).toEqual({ level: 2 });
  await signedOut;
  expect((await next).uid).not.toBe(uid);
  expect((await cloud.state.documents.readValues()).size).toBe(0);
});

test("repeats a failed deletion, even after the user has signed out", async () => {
  const countDocuments = async () => (await cloud.state.documents.readValues()).size;
  const restart = async () => {
    const restartedHost = await start({ folder: device.folder });
    startBackgroundWork(restartedHost.context, restartedHost, () => undefined);
    return async () => {
      expect(await restartedHost.cloud.currentUser()).toBeNull();
      await restartedHost.end();
    };
  };
  const wait = (seconds: number) => async () => {
    clock.step(seconds * 1000);
    ticker.tick();
  };
  const isGone: TestCloud["interceptRequest"] = (request) => !!request.destroy();
  const refuse = (code: number, status: string) => (_: unknown, response: ServerResponse) =>
    respond(response, code, JSON.stringify({ error: { code, status } }));
  for (const [comeBack, before] of [
    [restart, isGone],
    [device.cloud.signInAnonymously, refuse(429, "RESOURCE_EXHAUSTED")],
    [wait(5), refuse(500, "INTERNAL")],
  ] as const) {
    const { uid } = await device.cloud.signInAnonymously();
    await device.cloud.writeDocument("players", uid, { apiKey: "abc" }, "set");
    cloud.interceptRequest = before;
    const deletion = device.cloud.deleteDocument("players", uid);
    const out = device.cloud.signOut();
    await expect(deletion).rejects.toThrow();
    await out;
    cloud.interceptRequest = undefined;
    expect(await countDocuments()).toBe(1);
    const end = await comeBack();
    await vi.waitFor(async () => expect(await countDocuments()).toBe(0));
    if (typeof end === "function") await end();
  }
});

test("finishes an interrupted deletion before the next write to the document, and never afterwards", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  await device.cloud.writeDocument("players", uid, { apiKey: "old", energyNotification: true }, "set");
  cloud.interceptRequest = () => true;
  const requestCount = cloud.requestedPaths.length;
  device.cloud.deleteDocument("players", uid).catch(() => undefined);
  await vi.waitFor(() => expect(cloud.requestedPaths.length).toBeGreaterThan(requestCount));

  cloud.interceptRequest = (request) => !!request.destroy();
  const restartedHost = await start({ folder: device.folder });
  expect(await restartedHost.cloud.signInAnonymously()).toEqual({ uid });
  const write = () => restartedHost.cloud.writeDocument("players", uid, { apiKey: "new" }, "merge");
  await expect(write()).rejects.toMatchObject({ kind: "network" });
  cloud.interceptRequest = undefined;
  await write();
  clock.step(600_000);
  ticker.tick();
  await new Promise((done) => setTimeout(done, 100));
  expect(await restartedHost.cloud.readDocument("players", uid)).toEqual({ apiKey: "new" });
  await restartedHost.end();
});

test("refuses other players' documents and ids with slashes", async () => {
  await device.cloud.signInAnonymously();
  await expect(device.cloud.readDocument("players", "somebody")).rejects.toMatchObject({ kind: "refused" });
  await expect(device.cloud.writeDocument("stocks-main", "jap-Tea", { a: 1 }, "set")).rejects.toMatchObject({
    kind: "refused",
  });
  expect(await device.cloud.readDocument("stocks-main", "jap-Xyz Plushie 100%")).toBeNull();
  await expect(device.cloud.readDocument("stocks-main", "a/../../players/b")).rejects.toMatchObject({
    kind: "refused",
  });
});

test("calls functions by name and keeps the text of their errors", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const lookUpPlayer = (currentUid: string) =>
    device.cloud.call("lookupPlayerByApiKey", { apiKey: "abc", currentUid, platform: "android" });
  await device.cloud.writeDocument("players", uid, { apiKey: "abc", energyNotification: true, level: 5 }, "set");
  expect(await lookUpPlayer(uid)).toBeNull();
  expect(await lookUpPlayer("new")).toEqual({ uid, data: { apiKey: "abc", energyNotification: true, level: 5 } });
  await expect(device.cloud.call("nothing", null)).rejects.toMatchObject({ kind: "missing", code: "NOT_FOUND" });
  await expect(device.cloud.call("lookupPlayerByApiKey", {})).rejects.toThrow("INVALID_ARGUMENT");
});

test("reads the realtime database by path, with a timeout of 4 s", async () => {
  await device.cloud.signInAnonymously();
  await cloud.state.writeFile("realtime", { stocks: { restocks: { "jap-Tea": { at: 5 } } } });
  expect(await device.cloud.readRealtime("stocks/restocks")).toEqual({ "jap-Tea": { at: 5 } });
  expect(await device.cloud.readRealtime("loot/npcs")).toBeNull();
  cloud.interceptRequest = () => true;
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const silent = expect(device.cloud.readRealtime("loot/npcs")).rejects.toMatchObject({ kind: "timeout" });
  vi.advanceTimersByTime(4000);
  vi.useRealTimers();
  await silent;
});

test("reports a failed sign-in with the texts that callers look for", async () => {
  cloud.interceptRequest = (_, response) => respond(response, 400, refusal("TOO_MANY_ATTEMPTS_TRY_LATER"));
  await expect(device.cloud.signInAnonymously()).rejects.toThrow("too-many-requests");
  cloud.interceptRequest = (request) => !!request.destroy();
  await expect(device.cloud.signInAnonymously()).rejects.toThrow("network-request-failed");
});

test("rejects every call at once if the cloud is off", async () => {
  const off = await start({ changeConfig: (config) => ({ ...config, cloud: null }) });
  const { cloud: none, remoteConfig, telemetry, push } = off;
  for (const call of [
    none.init,
    none.currentUser,
    none.signInAnonymously,
    () => none.call("x", null),
    () => none.readDocument("players", "a"),
    () => none.readRealtime("a"),
    () => remoteConfig.fetch(0),
    remoteConfig.values,
  ]) {
    await expect(call()).rejects.toMatchObject({ kind: "notConfigured" });
  }
  await telemetry.crashReport("boom", "stack");
  expect(await push.token()).toBeNull();
  expect(cloud.requestedPaths).toEqual([]);
  await off.end();
});
