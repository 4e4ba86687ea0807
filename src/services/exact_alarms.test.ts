import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { clock } from "../utils/clock.ts";
import { runFlags } from "../utils/run_flags.ts";
import { AlarmKitServiceIos, assessExactAlarmsPermissionsAndroid, setAlarmPermissionsDialog } from "./exact_alarms.ts";
import { prefs } from "./prefs.ts";

let device: TestPlatform;
beforeEach(async () => {
  device = await testPlatform();
});
afterEach(async () => {
  setAlarmPermissionsDialog(undefined);
  runFlags.exactAlarmsAllowed = false;
  await device.end();
});

test("requests a missing permission once and explains it once", async () => {
  const request = vi.fn(async () => null);
  Object.assign(device.notifications, { canScheduleExact: async () => null, requestExactAlarms: request });
  const settings = { exactPermissionDialogShownAndroid: 0 };
  const explain = vi.fn(async (asked: typeof settings) => {
    asked.exactPermissionDialogShownAndroid = 2;
  });
  setAlarmPermissionsDialog(explain);
  runFlags.exactAlarmsAllowed = true;
  await assessExactAlarmsPermissionsAndroid(settings);
  expect([settings.exactPermissionDialogShownAndroid, explain.mock.calls.length]).toEqual([1, 0]);
  await assessExactAlarmsPermissionsAndroid(settings);
  await assessExactAlarmsPermissionsAndroid(settings);
  expect([request.mock.calls.length, explain.mock.calls.length]).toEqual([1, 1]);
  expect(runFlags.exactAlarmsAllowed).toBe(false);
});

test("accepts a granted permission without a dialog", async () => {
  const settings = { exactPermissionDialogShownAndroid: 1 };
  await assessExactAlarmsPermissionsAndroid(settings);
  expect([runFlags.exactAlarmsAllowed, settings.exactPermissionDialogShownAndroid]).toEqual([true, 1]);
});

test.each([
  ["travel", "profile_travel", "Travel alarm", "travel"],
  ["rankedWar", "profile_ranked_war", "Ranked war alarm", "profile:rankedWar"],
  ["Travel", "profile_Travel", "Alarm", "profile:Travel"],
  ["constructor", "profile_constructor", "Alarm", "profile:constructor"],
])("describes the alarm for %s", (key, id, title, tag) => {
  expect(AlarmKitServiceIos.profileDescriptor(key)).toEqual({ id, title, tag });
});

test("deletes a cancelled alarm with its stored details, but keeps them when cancelling fails", async () => {
  const ids = ["loot_alarm_rangers", "other"];
  for (const id of ids) {
    await device.alarms.set({ id, at: clock.now() + 60_000, kind: "alarm", message: "", vibrate: false, silent: true });
  }
  await device.settings.put("kuvo_iosAlarmMetadata", '{"loot_alarm_rangers":{"a":1},"other":{}}');
  await AlarmKitServiceIos.cancelAlarm("loot_alarm_rangers");
  expect((await device.alarms.pending()).map(({ id }) => id)).toEqual(["other"]);
  expect([...(await prefs.getIosAlarmMetadata()).keys()]).toEqual(["other"]);

  device.alarms.cancel = () => Promise.reject(new Error("no clock app"));
  await AlarmKitServiceIos.cancelAlarm("other");
  expect([...(await prefs.getIosAlarmMetadata()).keys()]).toEqual(["other"]);
});
