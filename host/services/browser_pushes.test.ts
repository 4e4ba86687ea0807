/*
 * Tests how pushes that reach a browser's service worker are handed to the host, and which
 * browser's token the host offers for them. A test first registers a browser through an open
 * client, then either closes that client or leaves it to handle pushes. Worker requests carrying
 * that browser's key go to the host's single receiver, and the tests compare its answer with the
 * notifications the host shows and the pushes it sends on. The host, the list of sent pushes and
 * the sender's replacement are set up anew for each test.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startCloud } from "../../sandbox/cloud/testing.ts";
import type { PushMessage } from "../../src/platform/background.ts";
import { showNotificationBoth } from "../../src/services/push_notifications.ts";
import { startBackgroundWork } from "../background.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";
import { createTestWorkerRequest, TestSubscriber } from "../testing_push.ts";
import { getBrowserForwardedPushReceiver } from "./browser_pushes.ts";
import { getWebPushSender } from "./web_push.ts";

let host: TestPlatform;
/** Pushes that the host itself has sent to browsers. */
let sentPushes: string[];

beforeEach(async () => {
  host = await createTestPlatform({
    changeConfig: (config) => ({ ...config, cloud: { ...config.cloud!, local: false } }),
  });
  startBackgroundWork(host.context, host, () => undefined);
  sentPushes = [];
  // Replaces the real sending, but still asks `shouldReceive` for each browser, so the list shows
  // which devices the host chose.
  getWebPushSender(host.context).pushToMatchingBrowsers = async ({ title }, shouldReceive) => {
    for (const id of ["phone", "tablet"])
      if (shouldReceive({ id, isOnHostComputer: false })) sentPushes.push(`${id}: ${title}`);
  };
});
afterEach(() => host.end());

/**
 * Simulates a user who opens the app in this browser, which then registers for pushes. Returns a function that closes
 * the app.
 */
async function openAppAndRegister(id: string, onPush: (push: PushMessage) => Promise<boolean> = async () => false) {
  host.signedInBrowserIds.add(id);
  // The receiver reads the connected client's id and location when it stores a token, so this has
  // to come before the registration below.
  Object.assign(host.browserOfConnectedClient, { id, isOnHostComputer: id === "computer" });
  const closeApp = host.setRequestHandler("handlePush", onPush);
  await host.push.storeBrowserTokenInHost(`${id}'s token`, `${id}'s key`);
  return closeApp;
}
/**
 * The message id defaults to the body, so delivering the same body twice counts as one repeated
 * push, while a new body is a new push.
 */
const deliverPush = (key: string, body: string, fcmMessageId = body) => {
  const data = { channelId: "Alerts energy medium", title: "Energy", body };
  const push = JSON.stringify({ fcmMessageId, notification: { title: "Energy", body }, data });
  return getBrowserForwardedPushReceiver(host.context).handleWorkerPush(createTestWorkerRequest(key, push));
};

test("prefers a phone's push token to the computer's and ignores signed-out browsers", async () => {
  expect(await host.push.getUserPushToken()).toBeNull();
  // The computer registers last and so has the later time, yet the phone still wins: the location
  // is compared before the time.
  for (const id of ["phone", "computer"]) await openAppAndRegister(id);
  expect(await host.push.getUserPushToken()).toBe("phone's token");
  host.signedInBrowserIds.delete("phone");
  expect(await host.push.getUserPushToken()).toBe("computer's token");
  // The phone's registration is still stored here. The null comes from the sign-in check, not from
  // an unknown key.
  expect(await deliverPush("phone's key", "late")).toBeNull();
  await host.push.deleteTokensOfAllBrowsers();
  expect([await host.push.getUserPushToken(), await deliverPush("computer's key", "late")]).toEqual([null, null]);
  expect(await host.notifications.getShownNotifications()).toEqual([]);
});

test("shows a push from a phone's service worker once on each device while no client is open", async () => {
  const closeApp = await openAppAndRegister("phone");
  closeApp();
  const notification = await deliverPush("phone's key", "Full");
  expect(notification).toMatchObject({ title: "Energy", body: "Full", silent: false, data: { purpose: "push" } });
  expect(await host.notifications.getShownNotifications()).toMatchObject([
    { body: "Full", icon: "notification_energy" },
  ]);
  // The phone is left out because it shows the notification that its worker gets as the answer.
  expect(sentPushes).toEqual(["tablet: Energy"]);
  // The connection broke before the response arrived, so the worker repeats the request.
  expect(await deliverPush("phone's key", "Full")).toEqual(notification);
  expect(await host.notifications.getShownNotifications()).toHaveLength(1);
});

test("uses the open client's text and sound for a push, and stays silent if the client drops the push", async () => {
  // The client takes both pushes by returning true, but shows a notification only for "Full".
  await openAppAndRegister("phone", async ({ data }) => {
    if (data.body === "Full") await showNotificationBoth(data, 901);
    return true;
  });
  const notification = await deliverPush("phone's key", "Full");
  expect(notification).toMatchObject({ body: "Full", tag: "alert 901", silent: true, vibrate: undefined });
  // Nothing was shown for this push, so the answer repeats the previous notification, recognisable
  // by its tag, without sound.
  expect(await deliverPush("phone's key", "dropped")).toMatchObject({ tag: "alert 901", silent: true });
  await vi.waitFor(async () => expect(await host.notifications.getShownNotifications()).toHaveLength(1));
});

test("updates the push token in the cloud when the browser's own service worker reports a new address", async () => {
  const cloud = await startCloud();
  onTestFinished(cloud.close);
  // Answers only the token request. Returning false leaves sign-in and documents to the sandbox
  // cloud.
  cloud.requestInterceptor = ({ url }, response) => {
    if (!url?.includes("fcmregistrations")) return false;
    response.end('{"token":"next"}');
    return true;
  };
  await host.end();
  host = await createTestPlatform({ localGameServer: cloud.portAndKeyForApp });
  startBackgroundWork(host.context, host, () => undefined);
  // Stores tokens in the same instance that handles the worker's requests, as it finds a browser
  // only by its own registrations.
  Object.defineProperty(host, "push", { value: getBrowserForwardedPushReceiver(host.context) });
  (await openAppAndRegister("phone"))();
  const { uid } = await host.cloud.signInAnonymously();
  // The error count should be reset with the new token, while the unrelated level must survive the
  // update.
  await host.cloud.writeDocument("players", uid, { token: "phone's token", tokenErrors: 2, level: 3 }, "merge");

  const renewSubscription = (key: string) => {
    const next = JSON.stringify(new TestSubscriber("https://push.example/2").subscription);
    return getBrowserForwardedPushReceiver(host.context).handleRenewedSubscription(createTestWorkerRequest(key, next));
  };
  // An unknown key ends the request before a token is requested, so the stored one stays.
  expect(await renewSubscription("a guess")).toBeNull();
  expect(await host.push.getUserPushToken()).toBe("phone's token");
  expect(await renewSubscription("phone's key")).not.toBeNull();
  expect(await host.push.getUserPushToken()).toBe("next");
  expect(await host.cloud.readDocument("players", uid)).toEqual({ token: "next", tokenErrors: 0, level: 3 });
  // Renewal replaces only the token. The worker's key stays valid for later pushes.
  expect(await deliverPush("phone's key", "Full")).toMatchObject({ body: "Full" });
});
