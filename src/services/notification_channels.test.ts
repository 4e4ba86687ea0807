import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import {
  configureNotificationChannels,
  getNotificationChannelsModifiers,
  rebuildNotificationChannels,
} from "./notification_channels.ts";
import { prefs } from "./prefs.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await testPlatform();
});
afterEach(() => device.end());

test("the player's vibration counts unless another is named", async () => {
  expect((await getNotificationChannelsModifiers()).name).toBe("medium");
  await prefs.setVibrationPattern("long");
  expect(await getNotificationChannelsModifiers()).toEqual({
    name: "long",
    pattern: [0, 400, 400, 600, 400, 800, 400, 1000],
  });
  expect(await getNotificationChannelsModifiers("no-vib")).toEqual({ name: "no-vib", pattern: [0] });
  expect((await getNotificationChannelsModifiers("Short")).name).toBe("medium");
});

test("a new vibration leaves exactly its own 39 channels, also when the player changes it twice at once", async () => {
  await configureNotificationChannels();
  await configureNotificationChannels();
  await Promise.all([rebuildNotificationChannels("long"), rebuildNotificationChannels("short")]);
  const channels = new Map((await device.notifications.channels()).map((channel) => [channel.id, channel]));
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
