/*
 * Sends pushes through `showNotificationBoth` on a newly created test platform and compares the
 * notification that the platform then lists. Each table row gives the push's channel id and extra
 * data, with the payload, channel id and, in some rows, the icon expected from them. The platform
 * is created before each test and ended after it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { showNotificationBoth } from "./push_notifications.ts";

let testDevice: TestPlatform;
beforeEach(async () => {
  testDevice = await createTestPlatform();
});
afterEach(() => testDevice.end());

/** Shows the notification for a push and returns it. */
async function showPush(data: Record<string, string>) {
  await showNotificationBoth({ title: "T", body: "B", ...data }, 901);
  const [shownNotification] = await testDevice.notifications.getShownNotifications();
  return shownNotification!;
}

// The channel is rebuilt from the vibration modifier in effect, not copied from the push, so
// "Alerts travel long s" is shown on "Alerts travel medium s". An empty `zendraTradeId` counts as
// 0, just like a missing one. Rows without a fifth value accept any icon text.
test.each([
  ["Alerts energy medium", {}, "energy", "Alerts energy medium", "notification_energy"],
  ["Alerts travel long s", {}, "travel", "Alerts travel medium s", "notification_travel"],
  ["Alerts stocks", {}, "stockMarket", "Alerts stocks medium", "notification_stock_market"],
  ["Alerts messages medium", { zendraMessageId: "12" }, "zendraMessageId:12", "Alerts messages medium"],
  ["Alerts messages medium", {}, "zendraMessageId:0", "Alerts messages medium"],
  ["Alerts trades short", { zendraTradeId: "" }, "zendraTradeId:0", "Alerts trades medium"],
  [
    "Alerts assists medium s",
    { assistId: "7", bulkDetails: "x" },
    "assistId:7###assistDetails:B###bulkDetails:x",
    "Alerts assists medium s",
  ],
  ["Alerts loot medium s", { assistId: "4" }, "lootId:4###bulkDetails:", "Alerts loot medium s"],
  ["Alerts retals", { assistId: "42", bulkDetails: "3" }, "retalId:42###retalsNumber:3", "Alerts retals medium s"],
  ["Alerts forums medium s", { bulkDetails: "123" }, "forums###123", "Alerts forums medium s", "notification_forums"],
  ["Alerts stale user medium", {}, "", " medium", "notification_icon"],
])(
  "shows a push for the channel %s with %o under the payload %j",
  async (channelId, data, payload, channel, icon = expect.any(String)) => {
    const shownNotification = await showPush({ channelId, ...data });
    expect(shownNotification).toMatchObject({
      payload,
      icon,
      channel: { id: channel },
      title: "T",
      body: "B",
      id: 901,
    });
  },
);
