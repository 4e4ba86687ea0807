import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { startCloud, type TestCloud } from "../../sandbox/cloud/testing.ts";
import type { PushMessage } from "../../src/platform/background.ts";
import { drainFcmInbox } from "../../src/services/background_push.ts";
import { prefs } from "../../src/services/prefs.ts";
import { startBackgroundWork } from "../background.ts";
import { getPlayerFolder } from "../player_folder.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

let cloud: TestCloud;
let device: TestPlatform;
/** Starts a host with all its background work. */
async function startHost() {
  const startedPlatform = await createTestPlatform({
    localGameServer: cloud.portAndKeyForApp,
    folder: join(cloud.folder, "device"),
  });
  startBackgroundWork(startedPlatform.context, startedPlatform, () => undefined);
  return startedPlatform;
}

beforeEach(async () => {
  cloud = await startCloud();
  device = await startHost();
});
afterEach(async () => {
  await device.end();
  await cloud.close();
});

const createStockPush = (body: string): PushMessage => ({
  data: { channelId: "Alerts stocks medium", title: "Stocks", body },
  notification: { title: "Stocks", body },
});

test("shows a stock alert without a client, stores its data for the next start and passes on taps until its page is open", async () => {
  const token = (await device.push.getUserPushToken())!;
  await cloud.state.sendPush(token, createStockPush("TCS rose"));
  await vi.waitFor(async () => expect(await device.notifications.getShownNotifications()).toHaveLength(1));
  const [shownNotification] = await device.notifications.getShownNotifications();
  expect(shownNotification).toMatchObject({ title: "Stocks", body: "TCS rose", icon: "notification_stock_market" });

  const { purpose, id } = shownNotification!;
  const tapTargets: unknown[] = [];
  device.on("notification.response", ({ payload }) => tapTargets.push(payload));
  await device.notifications.emitResponse({ purpose, id });
  await device.notifications.removeOpened(purpose, id);
  await device.notifications.emitResponse({ purpose, id });
  expect(tapTargets).toEqual(["stockMarket"]);

  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("TCS rose");
});

test("offers a push to the open client, and shows the push itself if the client doesn't take it", async () => {
  const token = (await device.push.getUserPushToken())!;
  const pushes: PushMessage[] = [];
  device.setRequestHandler("handlePush", async (push) => pushes.push(push) === 1);
  await cloud.state.sendPush(token, createStockPush("now"));
  await cloud.state.sendPush(token, createStockPush("asleep"));
  await vi.waitFor(async () =>
    expect(await device.notifications.getShownNotifications()).toMatchObject([{ body: "asleep" }]),
  );
  expect(pushes).toMatchObject([createStockPush("now"), createStockPush("asleep")]);
});

test("receives pushes that were sent while the host was stopped, and replaces a token that the sender forgot", async () => {
  const token = (await device.push.getUserPushToken())!;
  await device.end();
  await cloud.state.sendPush(token, createStockPush("one"));
  await cloud.state.sendPush(token, createStockPush("two"));
  device = await startHost();
  await vi.waitFor(async () => {
    expect((await device.notifications.getShownNotifications()).map(({ body }) => body)).toEqual(["one", "two"]);
  });
  expect(await device.push.getUserPushToken()).toBe(token);

  await device.end();
  await cloud.state.deletePushToken(token);
  device = await startHost();
  await vi.waitFor(async () => expect(await device.push.getUserPushToken()).not.toBe(token));
});

test("accepts pushes only from authenticated senders, such as the push command", async () => {
  const token = (await device.push.getUserPushToken())!;
  const url = `http://127.0.0.1:${cloud.portAndKeyForApp.port}/v1/projects/kuvo-local/messages:send`;
  const body = JSON.stringify({ message: { token, ...createStockPush("forged") } });
  const forgedResponse = await fetch(url, { method: "POST", body, headers: { authorization: "Bearer guess" } });
  expect(forgedResponse.status).toBe(401);

  const senderFile = join(getPlayerFolder(cloud.folder, true), "sandbox", "cloud_sender.json");
  await vi.waitFor(() => expect(existsSync(senderFile)).toBe(true));
  const args = ["host/commands/push.ts", "Alerts energy", "Your energy is full", "--data", cloud.folder];
  const { stdout } = await promisify(execFile)(process.execPath, args);
  expect(stdout).toContain("Sent");
  await vi.waitFor(async () => expect(await device.notifications.getShownNotifications()).toHaveLength(1));
  const [shownNotification] = await device.notifications.getShownNotifications();
  expect(shownNotification).toMatchObject({ body: "Your energy is full", channel: { id: "Alerts energy medium" } });
});
