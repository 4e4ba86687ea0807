import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { showNotificationBoth } from "./push_notifications.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await testPlatform();
});
afterEach(() => device.end());

/** Shows the notification for a push and returns it. */
async function raise(data: Record<string, string>) {
  await showNotificationBoth({ title: "T", body: "B", ...data }, 901);
  const [shown] = await device.notifications.shown();
  return shown!;
}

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
    const shown = await raise({ channelId, ...data });
    expect(shown).toMatchObject({ payload, icon, channel: { id: channel }, title: "T", body: "B", id: 901 });
  },
);
