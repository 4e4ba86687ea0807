/*
 * Tests pushes to browsers from end to end: alerts shown on a test host go through the real sender
 * to a local push server, which decrypts them with the simulated browser's keys and records them
 * in `receivedPushes`. A test subscribes browsers, queues special answers in `pushResponses` if
 * needed, shows alerts and compares what arrived. Sending runs in the background, so most
 * expectations poll until they hold. Host, server and records are new for each test.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Notification } from "../../src/platform/notifications.ts";
import type { RequestsToClient } from "../../src/platform/platform.ts";
import type { WebNotification } from "../../src/platform/web_notification.ts";
import { clock } from "../../src/utils/clock.ts";
import { startBackgroundWork } from "../background.ts";
import { startTestDesktop, type TestDesktop } from "../desktop/testing.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";
import {
  createTestWorkerRequest,
  type PushResponse,
  type PushServer,
  type ReceivedPush,
  startPushServer,
  TestSubscriber,
} from "../testing_push.ts";
import { getWebPushSender } from "./web_push.ts";

/**
 * Kept so that `afterEach` can undo the change of the default certificates, which outlasts a
 * single test.
 */
const originalCertificates = getCACertificates();
/** Folder of the push service's certificate. All tests share it, as creating a certificate is slow. */
const certificateFolder = mkdtempSync(join(tmpdir(), "kuvo-push-"));
afterAll(() => rmSync(certificateFolder, { recursive: true }));
const alertChannel = { id: "Alerts", name: "Alerts", description: "" };
let host: TestPlatform;
let server: PushServer;
let browsers: Map<string, TestSubscriber>;
/** Pushes that the browsers have received. */
let receivedPushes: {
  to: string;
  headers: ReceivedPush["headers"];
  notification: WebNotification & { takenBack: string[] };
}[];
/** The push service's next responses. Without any, it responds with 201. */
let pushResponses: (PushResponse | Promise<PushResponse>)[];
let desktop: TestDesktop | undefined;

beforeEach(async () => {
  host = await createTestPlatform();
  // Without resetting `desktop`, a test that starts none would end the former test's desktop
  // again.
  [browsers, receivedPushes, pushResponses, desktop] = [new Map(), [], [], undefined];
  server = await startPushServer(certificateFolder, ({ path, headers, encryptedBody }) => {
    // The path is the browser's id, as `subscribeBrowser` puts it into the push address.
    const to = path.slice(1);
    receivedPushes.push({ to, headers, notification: browsers.get(to)!.decrypt(encryptedBody) });
    // The push is recorded before this, so a test can see its arrival while a pending promise
    // holds back the answer. Answers go to pushes in order of arrival, whichever browser they are
    // for.
    return pushResponses.shift() ?? [201];
  });
  // Lets `fetch` accept the test server's certificate. Plain http is no way around this, as
  // `subscribe` refuses it.
  setDefaultCACertificates([...originalCertificates, server.rootCertificate]);
});
afterEach(async () => {
  await host.end();
  await desktop?.end();
  await server.end();
  setDefaultCACertificates(originalCertificates);
  clock.reset();
});

/** Simulates a user who opens the app in this browser. Returns a function that closes the app. */
function openApp(id: string, seesAlerts: Awaited<ReturnType<RequestsToClient["getNotificationDisplayMode"]>> = "page") {
  host.signedInBrowserIds.add(id);
  // Later calls of `host.webPush` act for this browser, even after its app closes, until another
  // one is opened. Only the id "computer" counts as running on the host's computer.
  Object.assign(host.browserOfConnectedClient, { id, isOnHostComputer: id === "computer" });
  return host.setRequestHandler("getNotificationDisplayMode", async () => seesAlerts);
}

/**
 * The app must be open while subscribing, as the sender takes the browser's id from the connected
 * client. It closes afterwards, so that alerts need a push.
 */
async function subscribeBrowser(id: string, screenSize?: string) {
  const closeApp = openApp(id);
  browsers.set(id, new TestSubscriber(`${server.url}/${id}`));
  // The second argument is the key with which the browser's service worker can later renew the
  // subscription.
  await host.webPush.subscribe(browsers.get(id)!.subscription, `${id}'s key`, screenSize);
  closeApp();
}

async function subscribe(...ids: string[]) {
  // One after another, as all of them share the single connected browser.
  for (const id of ids) await subscribeBrowser(id);
}

/**
 * Unless a test passes another id, each alert is a new version of the same notification, with the
 * tag `test 1`, and takes the place of an unsent one.
 */
const showAlert = (title: string, more: Partial<Notification> = {}) =>
  host.notifications.show({ purpose: "test", id: 1, title, body: "", channel: alertChannel, ...more });
/**
 * Sorted, as each browser has its own queue and the order between browsers varies.
 */
const getPushedTitles = () => receivedPushes.map(({ to, notification }) => `${to}: ${notification.title}`).sort();

const allBrowserIds = ["computer", "phone", "tablet"];
// Each row has a name, the open client's browser with its display mode, whether a desktop runs,
// and the devices that the first alert must reach by push or on the desktop. The device that shows
// the alert in its open client is missing from that list.
test.each([
  ["with the app closed", undefined, false, allBrowserIds],
  ["with a client open on the phone", ["phone", "page"], false, ["computer", "tablet"]],
  [
    "with a hidden client that shows notifications on the phone",
    ["phone", "notifications"],
    false,
    ["computer", "tablet"],
  ],
  ["with a client on a sleeping phone", ["phone", null], false, allBrowserIds],
  ["on the computer's desktop instead of its browser", undefined, true, ["desktop", "phone", "tablet"]],
  ["in the computer's open client instead of its desktop", ["computer", "page"], true, ["phone", "tablet"]],
  ["on the desktop while the computer's client is hidden", ["computer", null], true, ["desktop", "phone", "tablet"]],
] as const)("shows an alert once on each device: %s", async (_, page, hasDesktop, expected) => {
  if (hasDesktop) {
    desktop = await startTestDesktop(host.folder);
    startBackgroundWork(host.context, host, () => undefined);
  }
  await subscribe(...allBrowserIds);
  const closeApp = page && openApp(page[0], page[1]);
  // Lists each arrival, not each device, so an alert that reaches a device twice makes the
  // comparison fail.
  const getReachedDevices = (title: string) => {
    const pushedBrowserIds = receivedPushes
      .filter(({ notification }) => notification.title === title)
      .map(({ to }) => to);
    return [
      ...pushedBrowserIds,
      ...(desktop?.notifications ?? []).filter((one) => one.title === title).map(() => "desktop"),
    ].sort();
  };
  await showAlert("Energy");
  await vi.waitFor(() => expect(getReachedDevices("Energy")).toEqual([...expected].sort()));
  // Waits for a second alert. As each device gets its pushes in order, a repeated first one would have arrived before.
  closeApp?.();
  await showAlert("Nerve", { id: 2 });
  // Three in every row: with all apps closed, the phone, the tablet and either the computer's
  // browser or its desktop get the alert.
  await vi.waitFor(() => expect(getReachedDevices("Nerve")).toHaveLength(3));
  expect(getReachedDevices("Energy")).toEqual([...expected].sort());
});

test("sends an alert that the visible app shows later to other devices at once, or to all if the app closes", async () => {
  await subscribe("computer", "phone");
  const closeApp = openApp("computer");
  await showAlert("Assist", { delayInVisibleAppMs: 300 });
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["phone: Assist"]));
  closeApp();
  // The phone is still listed once, so closing the app on the computer doesn't repeat the push
  // there.
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["computer: Assist", "phone: Assist"]));
});

test("needs no subscription of the computer's browser if the desktop shows notifications", async () => {
  // The answer depends on the connected browser, so this opens the app there first.
  const getWaysToNotifyWhileClosed = (id: string) => {
    openApp(id);
    return host.webPush.getWaysToNotifyWhileClosed();
  };
  // No browser on the computer has subscribed yet and no desktop runs, so nothing would appear
  // there.
  expect(await getWaysToNotifyWhileClosed("phone")).toMatchObject({ alsoAppearsOnHostComputer: false });
  await subscribe("computer");
  const { applicationServerKey } = await getWaysToNotifyWhileClosed("computer");
  expect(await getWaysToNotifyWhileClosed("phone")).toEqual({
    applicationServerKey,
    alsoAppearsOnHostComputer: true,
  });
  desktop = await startTestDesktop(host.folder);
  startBackgroundWork(host.context, host, () => undefined);
  // The calls run one after the other, which matters as both change the connected browser. A null
  // key tells the computer's browser that it needs no subscription.
  expect([await getWaysToNotifyWhileClosed("phone"), await getWaysToNotifyWhileClosed("computer")]).toEqual([
    { applicationServerKey, alsoAppearsOnHostComputer: true },
    { applicationServerKey: null, alsoAppearsOnHostComputer: true },
  ]);
});

test("encrypts pushes for the browser, and replaces undelivered ones for the same notification", async () => {
  await subscribe("phone");
  // More than a push can hold. The sender cuts the body to 500 characters, so the push still
  // arrives.
  await showAlert("Energy", { id: 7, body: "x".repeat(5000), payload: "energy" });
  await showAlert("E", { id: 7, body: " ", channel: { ...alertChannel, id: "silent", sound: false } });
  await showAlert("Nerve", { id: 8 });
  // The sender has already picked the first alert when the second replaces it in the queue, so
  // both are sent.
  await vi.waitFor(() => expect(receivedPushes).toHaveLength(3));
  const [long, silentPush] = receivedPushes.map(({ notification }) => notification);
  expect(long).toMatchObject({ title: "Energy", silent: false, tag: "test 7", data: { purpose: "test", id: 7 } });
  expect(silentPush).toMatchObject({ title: "E", body: " ", silent: true, tag: "test 7" });
  // The topic is a hash of the tag: the first two pushes share `test 7`, the third has `test 8`.
  const [first, second, other] = receivedPushes.map(({ headers }) => headers.topic);
  expect([second === first, other === first]).toEqual([true, false]);
  // The time to live is what remains of one hour since the alert was shown: 3600 seconds if sent
  // at once. The pattern accepts 3500 to 3699, which leaves about 100 seconds for a slow test.
  expect(receivedPushes[0]!.headers).toMatchObject({ urgency: "high", ttl: expect.stringMatching(/^3[56]\d\d$/) });
});

test("doesn't send a cancelled notification, and removes it from the browser with the next push", async () => {
  await subscribe("phone");
  const delayedResponse = Promise.withResolvers<PushResponse>();
  // Holds back the answer, so that the alert is cancelled while its push is still under way.
  pushResponses.push(delayedResponse.promise);
  await showAlert("Energy");
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["phone: Energy"]));
  await host.notifications.cancel("test", 1);
  // This answer asks for another attempt after one second. By then the cancelled alert has left
  // the queue, so the next push is the one for "Nerve".
  delayedResponse.resolve([429, { "retry-after": "1" }]);
  await showAlert("Nerve", { id: 2 });
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["phone: Energy", "phone: Nerve"]));
  // The browser had already received the first alert, so the next push tells it to remove that
  // tag.
  expect(receivedPushes[1]!.notification.takenBack).toEqual(["test 1"]);
});

test("retries after an error of one push service without delaying others, and stops when a browser is gone", async () => {
  await subscribe("phone", "tablet");
  // The browser whose push arrives first gets no answer. The sender gives up on that request after
  // 10 seconds and pauses for 5 more, while the other queue goes on.
  pushResponses.push(new Promise<never>(() => undefined));
  await showAlert("Energy");
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["phone: Energy", "tablet: Energy"]));

  await subscribe("watch");
  pushResponses.push([503, { "retry-after": "1" }]);
  await showAlert("Nerve");
  // The blocked browser sends nothing yet. Of the other two, one gets the 503 and repeats its push
  // after a second, which makes three.
  await vi.waitFor(() => expect(getPushedTitles().filter((one) => one.endsWith("Nerve"))).toHaveLength(3));
  pushResponses.push([410]);
  await showAlert("Life");
  await vi.waitFor(() => expect(getPushedTitles().filter((one) => one.endsWith("Life"))).toHaveLength(2));
  // The browser that got the 410 is now skipped and the first is still blocked, so one is left.
  await showAlert("Drugs");
  await vi.waitFor(() => expect(getPushedTitles().filter((one) => one.endsWith("Drugs"))).toHaveLength(1));
});

test("accepts a new push address only from the browser's own service worker", async () => {
  await subscribe("phone", "tablet");
  // Marks both push addresses as gone, so that only a renewal can bring pushes back.
  pushResponses.push([410], [410]);
  await showAlert("Energy");
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["phone: Energy", "tablet: Energy"]));
  // Plays a service worker that reports a new push address, with the given key as its proof.
  const renewSubscription = (key: string, to: string, url = server.url) => {
    const renewedSubscriber = new TestSubscriber(`${url}/${to}`);
    browsers.set(to, renewedSubscriber);
    return getWebPushSender(host.context).handleRenewedSubscription(
      createTestWorkerRequest(key, JSON.stringify(renewedSubscriber.subscription)),
    );
  };
  host.signedInBrowserIds.delete("tablet");
  // The three refusals have different reasons: the right key of a signed-out browser, a key that
  // no subscriber has, and an address without https.
  expect(await renewSubscription("tablet's key", "signed out")).toBeNull();
  expect(await renewSubscription("a guess", "stranger")).toBeNull();
  expect(await renewSubscription("phone's key", "plain", "http://127.0.0.1")).toBeNull();
  // A renewal changes the address but keeps the browser's id, so the phone's next push arrives
  // under the path "next".
  expect(await renewSubscription("phone's key", "next")).not.toBeNull();
  await showAlert("Nerve", { id: 2 });
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["next: Nerve", "phone: Energy", "tablet: Energy"]));
});

test("follows a phone to the computer's new address after a tap on an alert, and loses no other phone", async () => {
  const [oldOrigin, newOrigin] = ["https://192.168.1.5", "https://192.168.1.6"];
  let currentOrigin = oldOrigin;
  // Returns a URL only while the origin at which the browser subscribed differs from the
  // computer's current one.
  host.context.createSignInUrlIfMoved = (origin, browserId) =>
    origin === currentOrigin ? undefined : `${currentOrigin}/#${browserId}`;
  // Returns the new app URL of each push by browser id, undefined if the push leads nowhere else.
  const showAlertAndGetPushes = async (title: string, count: number) => {
    await showAlert(title);
    const getPushes = () => receivedPushes.filter(({ notification }) => notification.title === title);
    await vi.waitFor(() => expect(getPushes()).toHaveLength(count));
    return new Map(getPushes().map(({ to, notification }) => [to, notification.data.newAppUrl]));
  };
  host.browserOfConnectedClient.origin = oldOrigin;
  await subscribe("phone", "same-model");
  expect([...(await showAlertAndGetPushes("Energy", 2)).values()]).toEqual([undefined, undefined]);

  currentOrigin = newOrigin;
  expect((await showAlertAndGetPushes("Nerve", 2)).get("phone")).toBe(`${newOrigin}/#phone`);
  // Links the two ids before the phone subscribes under the new one. Without this, the
  // subscription below would leave the former one in place, and the phone would get each alert
  // twice.
  getWebPushSender(host.context).addBrowserId("phone", "moved-phone");
  // The phone hasn't allowed notifications at the new address yet, and still needs those for the former one.
  expect([...(await showAlertAndGetPushes("Life", 2)).keys()].sort()).toEqual(["phone", "same-model"]);
  const mentionsNewAddress = ({ notification }: { notification: { body: string } }) =>
    /new address/.test(notification.body);
  // Each phone is told once, with "Nerve". The sender then stores the announced host, so "Life"
  // still leads to the new address but doesn't mention it.
  expect(receivedPushes.filter(mentionsNewAddress).map(({ notification }) => notification.title)).toEqual([
    "Nerve",
    "Nerve",
  ]);
  host.browserOfConnectedClient.origin = newOrigin;
  // The sender finds this id among those of "phone", removes that subscription and keeps both ids
  // in the new one. "same-model" has no such link and stays.
  await subscribe("moved-phone");
  expect([...(await showAlertAndGetPushes("Drugs", 2)).keys()].sort()).toEqual(["moved-phone", "same-model"]);

  // The computer gets its former address again, where the phone still knows the app.
  currentOrigin = oldOrigin;
  host.browserOfConnectedClient.origin = oldOrigin;
  // The stored ids include "phone", so the way back also replaces the subscription instead of
  // adding a second one.
  await subscribe("phone");
  expect([...(await showAlertAndGetPushes("Chain", 2)).keys()].sort()).toEqual(["phone", "same-model"]);
});

test("sends each alert once to a phone that opens the app at another address of the computer, and loses no other", async () => {
  // The sender recognizes a device by its network address together with its screen size, but only
  // between different origins of the app.
  const openAt = async (id: string, origin: string, deviceAddress: string, screenSize = "3 412 915") => {
    Object.assign(host.browserOfConnectedClient, { origin, deviceAddress });
    await subscribeBrowser(id, screenSize);
  };
  // Ids must be in alphabetical order, as the titles are sorted. Clearing the record first makes
  // each step count only its own alert.
  const expectAlertOn = async (...ids: string[]) => {
    receivedPushes.length = 0;
    await showAlert("Energy");
    await vi.waitFor(() => expect(getPushedTitles()).toEqual(ids.map((id) => `${id}: Energy`)));
  };
  await openAt("phone", "https://192.168.1.5", "192.168.1.20");
  // Has the same device address and screen size as "phone", but also the same origin, so both are
  // kept.
  await openAt("same-model", "https://192.168.1.5", "192.168.1.20");
  await openAt("tablet", "https://192.168.1.5", "192.168.1.21", "2 800 1280");
  await expectAlertOn("phone", "same-model", "tablet");
  // Matches "phone" and "same-model" at the former origin, so this removes both subscriptions.
  await openAt("moved-phone", "https://192.168.1.6", "192.168.1.20");
  // The router has given this phone the tablet's former address.
  await openAt("new-phone", "https://192.168.1.6", "192.168.1.21");
  // The tablet stays, as its screen size differs from that of "new-phone".
  await expectAlertOn("moved-phone", "new-phone", "tablet");
  // This phone was taken for the moved one. After its next use, both get alerts.
  await openAt("same-model", "https://192.168.1.6", "192.168.1.22");
  await expectAlertOn("moved-phone", "new-phone", "same-model", "tablet");
});

test("reports a push service that refuses a push, and follows no redirects", async () => {
  await subscribe("phone");
  // Leads to another path on the same server, so following the redirect would show up as a push to
  // the tablet.
  pushResponses.push([307, { location: `${server.url}/tablet` }]);
  await showAlert("Energy");
  // The null means that the open client shows no notifications, so the phone still gets pushes.
  openApp("phone", null);
  const { subscription } = browsers.get("phone")!;
  // Polls until the refusal is stored. Subscribing again with the same address keeps that state,
  // so polling doesn't reset it.
  await vi.waitFor(async () => expect(await host.webPush.subscribe(subscription)).toBe(false));
  await showAlert("Nerve");
  // The server accepts this push with 201, which clears the refusal.
  await vi.waitFor(async () => expect(await host.webPush.subscribe(subscription)).toBe(true));
  expect(getPushedTitles()).toEqual(["phone: Energy", "phone: Nerve"]);
  const { keys } = subscription;
  // The keys are valid, so only the address without https can be the reason.
  await expect(host.webPush.subscribe({ endpoint: "http://127.0.0.1/", keys })).rejects.toThrow("no push service");
});

test("sends nothing to a signed-out browser, even after it signs in again", async () => {
  await subscribe("phone", "tablet");
  host.signedInBrowserIds.delete("phone");
  await showAlert("Energy");
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["tablet: Energy"]));
  // Deletes the stored subscription. Otherwise it would work again as soon as the browser signs
  // in.
  await getWebPushSender(host.context).removeSignedOutSubscribers();
  host.signedInBrowserIds.add("phone");
  await showAlert("Nerve");
  await vi.waitFor(() => expect(getPushedTitles()).toEqual(["tablet: Energy", "tablet: Nerve"]));
  await subscribe("phone");
  await showAlert("Life", { id: 2 });
  // The phone gets only the alert shown after its new subscription; the two earlier ones aren't
  // sent later.
  await vi.waitFor(() =>
    expect(getPushedTitles()).toEqual(["phone: Life", "tablet: Energy", "tablet: Life", "tablet: Nerve"]),
  );
});
