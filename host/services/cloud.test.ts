/*
 * Runs the cloud service of a test host against a local cloud server. Each test gets a new server
 * and a new host, shared through `cloud` and `device`; a second host on the same folder plays the
 * part of a restarted app. Failures come from `cloud.requestInterceptor`: a truthy result means
 * that the interceptor has taken over the request, even if it never answers, and a falsy one lets
 * the server handle it. Results are checked through the service's calls, the server's stored
 * documents and its list of requested paths.
 */
import type { ServerResponse } from "node:http";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { handleCloudRequest } from "../../sandbox/cloud/local_cloud.ts";
import { startCloud, type TestCloud } from "../../sandbox/cloud/testing.ts";
import type { CloudFields, CloudUser } from "../../src/platform/cloud.ts";
import { clock, taskTicker } from "../../src/utils/clock.ts";
import { startBackgroundWork } from "../background.ts";
import { createTestPlatform, type TestOptions, type TestPlatform } from "../testing.ts";

let cloud: TestCloud;
let device: TestPlatform;
/**
 * Reads the server's port and key at call time, so `cloud` must be started first. The given
 * options are spread last and can replace this default.
 */
const startHost = (options: TestOptions = {}) =>
  createTestPlatform({ localGameServer: cloud.portAndKeyForApp, ...options });

beforeEach(async () => {
  cloud = await startCloud();
  device = await startHost();
});
// The host ends before the server that it talks to.
afterEach(async () => {
  await device.end();
  await cloud.close();
});

/**
 * Returns true so that an interceptor can return this call's result and thereby claim the request.
 * After a condition with `&&`, a request that doesn't match yields false and reaches the server.
 */
const sendResponse = (response: ServerResponse, code: number, text: string) => {
  response.writeHead(code).end(text);
  return true;
};
/**
 * The code inside the body stays 400 even where a test sends it with another HTTP status, such as
 * 500 with "INTERNAL".
 */
const createErrorBody = (message: string) => JSON.stringify({ error: { code: 400, message } });

test("creates one user for simultaneous sign-ins and keeps that user after a restart", async () => {
  // Both calls start before either has finished, so the second must join the first sign-in instead
  // of creating another user.
  const [first, second] = await Promise.all([device.cloud.signInAnonymously(), device.cloud.signInAnonymously()]);
  expect(second).toEqual(first);
  await device.cloud.writeDocument("players", first.uid, { level: 3 }, "merge");

  // The first host is still running here. The second one can know the user only from the files in
  // the shared folder.
  const restartedHost = await startHost({ folder: device.folder });
  expect(await restartedHost.cloud.getCurrentUser()).toEqual(first);
  expect(await restartedHost.cloud.readDocument("players", first.uid)).toEqual({ level: 3 });
  await restartedHost.end();
});

test.each(["INVALID_REFRESH_TOKEN", "TOKEN_EXPIRED"])(
  "keeps the user unless the server says that the user must sign in again: %s",
  async (finalError) => {
    const user = await device.cloud.signInAnonymously();
    const restartedHost = await startHost({ folder: device.folder });
    const users: (CloudUser | null)[] = [];
    // Collects each change of the user, so that the check at the end also catches an event sent by
    // one of the temporary failures.
    restartedHost.on("cloud.user", (now) => users.push(now));
    // Answers only token renewals with the given failure, then reads a document, because a
    // restarted host must renew its token before its first request.
    const readAfterFailedRenewal = (code: number, text: string) => {
      cloud.requestInterceptor = (request, response) =>
        request.url!.includes("securetoken") && sendResponse(response, code, text);
      return restartedHost.cloud.readDocument("players", user.uid);
    };
    // These failures say nothing about the user's validity: a server error, a rate limit, and a
    // gateway page that isn't even JSON. The read fails, but the user must stay.
    for (const [code, text] of [
      [500, createErrorBody("INTERNAL")],
      [429, createErrorBody("TOO_MANY_ATTEMPTS_TRY_LATER")],
      [502, "<html>Bad gateway</html>"],
    ] as const) {
      await expect(readAfterFailedRenewal(code, text)).rejects.toThrow();
      expect(await restartedHost.cloud.getCurrentUser()).toEqual(user);
    }
    // Only now does the server name a final reason, so the user is dropped. Exactly one event with
    // null follows, although four renewals have failed.
    await expect(readAfterFailedRenewal(400, createErrorBody(finalError))).rejects.toThrow(finalError);
    expect(await restartedHost.cloud.getCurrentUser()).toBeNull();
    expect(users).toEqual([null]);
    await restartedHost.end();
  },
);

test("renews a token before it expires, and once after a refusal", async () => {
  const countTokenRenewals = () => cloud.requestedPaths.filter((path) => path.includes("securetoken")).length;
  const { uid } = await device.cloud.signInAnonymously();
  await device.cloud.readDocument("players", uid);
  // The token from the sign-in itself is still valid, so the first read needs no renewal.
  expect(countTokenRenewals()).toBe(0);

  let refusedCount = 0;
  // The counter goes up with each read request, so only the first one gets a 401. The repeated
  // request finds 1 and passes, which makes the read succeed after a single renewal.
  cloud.requestInterceptor = (request, response) =>
    request.url!.includes("batchGet") &&
    refusedCount++ === 0 &&
    sendResponse(response, 401, JSON.stringify({ error: { code: 401, status: "UNAUTHENTICATED" } }));
  expect(await device.cloud.readDocument("players", uid)).toBeNull();
  expect(countTokenRenewals()).toBe(1);

  // Valid for 20 s, which is too short to start a request.
  cloud.state.options.tokenLifetimeSeconds = 20;
  // The restarted host renews for its first read, and again for its second, as the 20 s token
  // counts as expired already. With the earlier renewal this makes 1 + 2 = 3.
  const restartedHost = await startHost({ folder: device.folder });
  await restartedHost.cloud.readDocument("players", uid);
  await restartedHost.cloud.readDocument("players", uid);
  expect(countTokenRenewals()).toBe(3);
  await restartedHost.end();
});

test("stores every type of value, and supports each way of writing", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const readPlayer = () => device.cloud.readDocument("players", uid);
  expect(await readPlayer()).toBeNull();
  // An update requires an existing document, whereas a merge creates it.
  await expect(device.cloud.writeDocument("players", uid, { a: 1 }, "update")).rejects.toMatchObject({
    kind: "missing",
  });
  // Covers values that are easily lost in the conversion: an integer beyond 32 bits, a fraction, a
  // date, an empty map and a top-level null. The keys in `restocks` contain spaces, dots and
  // backticks, which must be quoted in a field path.
  const allFields = {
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
  await device.cloud.writeDocument("players", uid, allFields, "merge");
  expect(await readPlayer()).toEqual(allFields);

  // A merge works key by key inside the map: one count changes from 2 to 3, `d` is added, and the
  // key that isn't mentioned keeps its 1.
  await device.cloud.writeDocument("players", uid, { restocks: { "a.b`c": 3, d: 4 }, on: true }, "merge");
  const mergedRestocks = { "jap-Xyz Plushie 100%": 1, "a.b`c": 3, d: 4 };
  expect(await readPlayer()).toEqual({ ...allFields, on: true, restocks: mergedRestocks });
  const updateRestocks = (restocks: CloudFields) =>
    device.cloud.writeDocument("players", uid, { restocks, on: false }, "update");
  await updateRestocks({ "jap-Tea (50%)": 6 });
  // Null has two meanings. Inside a top-level map it removes the key, so only the tea is left in
  // `restocks`; as a top-level field, like `none`, it is stored as a value.
  await updateRestocks({ "jap-Xyz Plushie 100%": null, "a.b`c": null, d: null, none: null });
  expect(await readPlayer()).toEqual({ ...allFields, on: false, restocks: { "jap-Tea (50%)": 6 } });
  await device.cloud.deleteDocument("players", uid);
  expect(await readPlayer()).toBeNull();
  await expect(updateRestocks({ e: 1 })).rejects.toMatchObject({ kind: "missing" });
});

test("runs operations on a document in call order, and before the user signs out", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const writeLevel = (level: number) => device.cloud.writeDocument("players", uid, { level }, "merge");
  const delayedRequests: (() => void)[] = [];
  // Holds back the first request only, as the interceptor removes itself. The stored function
  // later hands that request to the server's normal handler.
  cloud.requestInterceptor = (request, response) => {
    cloud.requestInterceptor = undefined;
    delayedRequests.push(() => void handleCloudRequest(request, response, cloud.state));
    return true;
  };
  // None of these calls waits for the one before, so their order depends on the service's queue
  // alone.
  const orderedOperations = Promise.all([
    writeLevel(1),
    writeLevel(2),
    device.cloud.readDocument("players", uid),
    writeLevel(3),
  ]);
  // The sign-out is requested while the deletion is still queued. The deletion needs the user's
  // token, so the sign-out has to wait for it.
  const signedOut = Promise.all([device.cloud.deleteDocument("players", uid), device.cloud.signOut()]);
  const nextUser = device.cloud.signInAnonymously();
  await vi.waitFor(() => expect(delayedRequests).toHaveLength(1));
  // Releases the first write, and with it the whole queue behind it.
  delayedRequests[0]!();
  // The read was called between the second and the third write, so it must see 2, neither 1 nor 3.
  expect((await orderedOperations)[2]).toEqual({ level: 2 });
  await signedOut;
  // A different uid shows that the new sign-in waited for the sign-out instead of returning the
  // user who was leaving.
  expect((await nextUser).uid).not.toBe(uid);
  expect((await cloud.state.documents.readValues()).size).toBe(0);
});

test("repeats a failed deletion, even after the user has signed out", async () => {
  const countDocuments = async () => (await cloud.state.documents.readValues()).size;
  // Returns a function that ends the new host, and checks first that the retry needed no signed-in
  // user. The other ways to retry return no function, which the end of the loop below tells apart.
  const restartHost = async () => {
    const restartedHost = await startHost({ folder: device.folder });
    startBackgroundWork(restartedHost.context, restartedHost, () => undefined);
    return async () => {
      expect(await restartedHost.cloud.getCurrentUser()).toBeNull();
      await restartedHost.end();
    };
  };
  // Goes on until the deletion has succeeded, as the pause before the next attempt grows with each failure.
  const letTimePass = () =>
    vi.waitFor(async () => {
      // `vi.waitFor` repeats this callback until the expectation holds, so the clock moves on by 5
      // s per attempt: 15 s after three.
      clock.step(5000);
      taskTicker.runDueTasks();
      expect(await countDocuments()).toBe(0);
    });
  // Cuts the connection without an answer. `destroy` returns the request object, which `!!` turns
  // into the true that claims the request.
  const dropRequest: TestCloud["requestInterceptor"] = (request) => !!request.destroy();
  const createRefusal = (code: number, status: string) => (_: unknown, response: ServerResponse) =>
    sendResponse(response, code, JSON.stringify({ error: { code, status } }));
  // Redirects only commits, as a proxy with a login page would. The deletion must count as failed,
  // although some server did answer.
  const redirectToLoginPage: TestCloud["requestInterceptor"] = ({ url = "" }, response) =>
    url.includes(":commit") && !!response.writeHead(302, { location: "https://proxy.invalid/login" }).end();
  // Pairs a way to trigger the retry with a way to make the first attempt fail. Signing in again
  // is a trigger in itself, as the service then retries pending deletions.
  for (const [retryDeletion, interceptRequest] of [
    [restartHost, dropRequest],
    [device.cloud.signInAnonymously, createRefusal(429, "RESOURCE_EXHAUSTED")],
    [letTimePass, createRefusal(500, "INTERNAL")],
    [letTimePass, redirectToLoginPage],
  ] as const) {
    const { uid } = await device.cloud.signInAnonymously();
    // Uses a different API key in each round, because the cloud may still be deleting other documents of the last one.
    await device.cloud.writeDocument("players", uid, { apiKey: uid }, "merge");
    // Set only after the write has succeeded, so that the deletion is the first document operation
    // to fail.
    cloud.requestInterceptor = interceptRequest;
    const deletion = device.cloud.deleteDocument("players", uid);
    // Called before the deletion has failed. The sign-out must still succeed, although the
    // deletion rejects.
    const signedOut = device.cloud.signOut();
    await expect(deletion).rejects.toThrow();
    await signedOut;
    cloud.requestInterceptor = undefined;
    // Proves that the document survived the failed attempt; otherwise the check after the retry
    // would show nothing.
    expect(await countDocuments()).toBe(1);
    const end = await retryDeletion();
    // Restarting and signing in only start the retry in the background, so its result has to be
    // polled.
    await vi.waitFor(async () => expect(await countDocuments()).toBe(0));
    if (typeof end === "function") await end();
  }
});

test("finishes an interrupted deletion before the next write to the document, and never afterwards", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  await device.cloud.writeDocument("players", uid, { apiKey: "old", energyNotification: true }, "merge");
  // Claims requests but never answers them, which leaves the deletion hanging as if the app had
  // stopped in the middle.
  cloud.requestInterceptor = () => true;
  const requestCount = cloud.requestedPaths.length;
  // Not awaited, as no answer will come. The empty handler keeps a later rejection from counting
  // as unhandled.
  device.cloud.deleteDocument("players", uid).catch(() => undefined);
  // Goes on only when the deletion's request has reached the server, so that the interruption
  // happens after the sending.
  await vi.waitFor(() => expect(cloud.requestedPaths.length).toBeGreaterThan(requestCount));

  cloud.requestInterceptor = (request) => !!request.destroy();
  const restartedHost = await startHost({ folder: device.folder });
  // Connections are cut now, so the same uid can come only from the stored user.
  expect(await restartedHost.cloud.signInAnonymously()).toEqual({ uid });
  const writePlayer = () => restartedHost.cloud.writeDocument("players", uid, { apiKey: "new" }, "merge");
  await expect(writePlayer()).rejects.toMatchObject({ kind: "network" });
  cloud.requestInterceptor = undefined;
  // Sends the pending deletion first and then the write. As a merge keeps fields that it doesn't
  // mention, `energyNotification` can be gone at the end only if the deletion really ran before.
  await writePlayer();
  // Moves the clock by 10 minutes and then waits 100 ms of real time, so that a leftover retry
  // would have the chance to delete the new document.
  clock.step(600_000);
  taskTicker.runDueTasks();
  await new Promise((done) => setTimeout(done, 100));
  expect(await restartedHost.cloud.readDocument("players", uid)).toEqual({ apiKey: "new" });
  await restartedHost.end();
});

test("refuses other players' documents and ids with slashes", async () => {
  await device.cloud.signInAnonymously();
  await expect(device.cloud.readDocument("players", "somebody")).rejects.toMatchObject({ kind: "refused" });
  await expect(device.cloud.writeDocument("stocks-main", "jap-Tea", { a: 1 }, "merge")).rejects.toMatchObject({
    kind: "refused",
  });
  // The shared stock collection may be read but not written. The document doesn't exist, so the
  // permitted read gives null instead of a refusal.
  expect(await device.cloud.readDocument("stocks-main", "jap-Xyz Plushie 100%")).toBeNull();
  // The service itself refuses this id before it sends anything, as the slashes would lead to
  // another document.
  await expect(device.cloud.readDocument("stocks-main", "a/../../players/b")).rejects.toMatchObject({
    kind: "refused",
  });
});

test("calls functions by name and keeps the text of their errors", async () => {
  const { uid } = await device.cloud.signInAnonymously();
  const lookUpPlayer = (currentUid: string) =>
    device.cloud.callFunction("lookupPlayerByApiKey", { apiKey: "abc", currentUid, platform: "android" });
  await device.cloud.writeDocument("players", uid, { apiKey: "abc", energyNotification: true, level: 5 }, "merge");
  // The lookup returns null if the only match is the caller's own uid, and the stored data if the
  // caller has another uid.
  expect(await lookUpPlayer(uid)).toBeNull();
  expect(await lookUpPlayer("new")).toEqual({ uid, data: { apiKey: "abc", energyNotification: true, level: 5 } });
  await expect(device.cloud.callFunction("nothing", null)).rejects.toMatchObject({
    kind: "missing",
    code: "NOT_FOUND",
  });
  await expect(device.cloud.callFunction("lookupPlayerByApiKey", {})).rejects.toThrow("INVALID_ARGUMENT");
});

test("reads the realtime database by path, with a timeout of 4 s", async () => {
  await device.cloud.signInAnonymously();
  await cloud.state.writeEditableFile("realtime", { stocks: { restocks: { "jap-Tea": { at: 5 } } } });
  expect(await device.cloud.readRealtimeValue("stocks/restocks")).toEqual({ "jap-Tea": { at: 5 } });
  expect(await device.cloud.readRealtimeValue("loot/npcs")).toBeNull();
  cloud.requestInterceptor = () => true;
  // Replaces only `setTimeout`, and does so before the call, so that the call's own timeout runs
  // on the fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  // Attaches the expectation before time moves, so that the rejection already has a handler when
  // it happens.
  const timeoutExpectation = expect(device.cloud.readRealtimeValue("loot/npcs")).rejects.toMatchObject({
    kind: "timeout",
  });
  vi.advanceTimersByTime(4000);
  vi.useRealTimers();
  await timeoutExpectation;
});

test("reports a failed sign-in with the texts that callers look for", async () => {
  // The service translates the server's wording and a cut connection into the two texts expected
  // here.
  cloud.requestInterceptor = (_, response) =>
    sendResponse(response, 400, createErrorBody("TOO_MANY_ATTEMPTS_TRY_LATER"));
  await expect(device.cloud.signInAnonymously()).rejects.toThrow("too-many-requests");
  cloud.requestInterceptor = (request) => !!request.destroy();
  await expect(device.cloud.signInAnonymously()).rejects.toThrow("network-request-failed");
});

test("rejects every call at once if the cloud is off", async () => {
  const platformWithoutCloud = await startHost({ changeConfig: (config) => ({ ...config, cloud: null }) });
  const { cloud: disabledCloud, remoteConfig, telemetry, push } = platformWithoutCloud;
  // Some methods are passed without their object, so they must work without `this`.
  for (const call of [
    disabledCloud.init,
    disabledCloud.getCurrentUser,
    disabledCloud.signInAnonymously,
    () => disabledCloud.callFunction("x", null),
    () => disabledCloud.readDocument("players", "a"),
    () => disabledCloud.readRealtimeValue("a"),
    () => remoteConfig.getValuesNoOlderThanSeconds(0),
    remoteConfig.getValues,
  ]) {
    await expect(call()).rejects.toMatchObject({ kind: "notConfigured" });
  }
  // Unlike the calls above, these two don't reject when the cloud is off: the report resolves
  // quietly and the token is null.
  await telemetry.sendCrashReport("boom", "stack");
  expect(await push.getUserPushToken()).toBeNull();
  // The list belongs to the server that `device` uses too, so this also shows that merely starting
  // a host sends no request.
  expect(cloud.requestedPaths).toEqual([]);
  await platformWithoutCloud.end();
});
