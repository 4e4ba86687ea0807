import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import {
  configureNotificationChannels,
  getNotificationChannelsModifiers,
  rebuildNotificationChannels,
} from "./notification_channels.ts";
import { prefs } from "./prefs.ts";

let testDevice: TestPlatform;
beforeEach(async () => {
  testDevice = await createTestPlatform();
});
afterEach(() => testDevice.end());

test("uses the chosen vibration pattern unless another one is given", async () => {
  expect((await getNotificationChannelsModifiers()).name).toBe("medium");
  await prefs.setVibrationPattern("long");
  expect(await getNotificationChannelsModifiers()).toEqual({
    name: "long",
    pattern: [0, 400, 400, 600, 400, 800, 400, 1000],
  });
  expect(await getNotificationChannelsModifiers("no-vib")).toEqual({ name: "no-vib", pattern: [0] });
  expect((await getNotificationChannelsModifiers("Short")).name).toBe("medium");
});

test("replaces all 39 channels for a new vibration pattern, even after two changes at once", async () => {
  await configureNotificationChannels();
  await configureNotificationChannels();
  await Promise.all([rebuildNotificationChannels("long"), rebuildNotificationChannels("short")]);
  const channels = new Map((await testDevice.notifications.getChannels()).map((channel) => [channel.id, channel]));
  expect(channels.size).toBe(39);
  expect([...channels.keys()].filter((id) => / short( s)?$/.test(id))).toHaveLength(39);
  expect(channels.get("Alerts travel short s")).toMatchObject({
    name: "Alerts travel short s",
    sound: "alerts/aircraft_seatbelt.wav",
    vibration: [0, 400],
  });
  expect(channels.get("Alerts forums short s")?.name).toBe("Alerts forums short");
  expect(channels.has("Manual loot short")).toBe(true);
});
