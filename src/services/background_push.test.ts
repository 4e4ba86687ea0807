import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { drainFcmInbox, messagingBackgroundHandler } from "./background_push.ts";
import { prefs } from "./prefs.ts";

let testDevice: TestPlatform;
beforeEach(async () => {
  testDevice = await createTestPlatform();
});
afterEach(() => testDevice.end());

const receivePush = (channelId: string, body?: string) =>
  messagingBackgroundHandler({ data: { channelId }, notification: { title: "x", body } });

test("adds stock alerts that arrived while the app was closed, each once", async () => {
  await prefs.setDataStockMarket("A");
  await Promise.all([
    receivePush("Alerts stocks medium", "B"),
    receivePush("Alerts stocks", "C"),
    receivePush("Alerts energy", "no"),
  ]);
  await receivePush("Alerts stocks", "");
  await drainFcmInbox();
  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("A\nB\nC");
});

test("keeps stock alerts that arrive during the transfer or can't be stored", async () => {
  await receivePush("Alerts stocks", "B");
  const { settings, pushInbox } = testDevice;
  const { put } = settings;
  settings.put = () => Promise.reject(new Error("full"));
  await drainFcmInbox();
  expect(await pushInbox.get("kuvo_pending_stock_updates")).toEqual(["B"]);

  settings.put = async (key, value) => {
    settings.put = put;
    await receivePush("Alerts stocks", "C");
    return put.call(settings, key, value);
  };
  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("B\nC");
});
