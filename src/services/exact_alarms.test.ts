/*
 * Runs the exact alarm code against a fresh test platform for each test, with some platform
 * methods replaced to force a refusal or a failure. The permission check keeps its state in three
 * places: the settings object that is passed in, `currentRunInfo` and the registered dialog
 * function. The last two outlive a test, so they are reset after each one. The cancelling test
 * goes through the real settings store, to compare the scheduled alarms with their stored details.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { clock } from "../utils/clock.ts";
import { currentRunInfo } from "../utils/current_run_info.ts";
import { AlarmKitServiceIos, assessExactAlarmsPermissionsAndroid, setAlarmPermissionsDialog } from "./exact_alarms.ts";
import { prefs } from "./prefs.ts";

let testDevice: TestPlatform;
beforeEach(async () => {
  testDevice = await createTestPlatform();
});
afterEach(async () => {
  setAlarmPermissionsDialog(undefined);
  currentRunInfo.exactAlarmsAllowed = false;
  await testDevice.end();
});

test("requests a missing permission once and explains it once", async () => {
  const requestPermission = vi.fn(async () => null);
  // Both methods return null, which the check has to treat as a refusal.
  Object.assign(testDevice.notifications, {
    canScheduleExact: async () => null,
    requestExactAlarms: requestPermission,
  });
  const alarmSettings = { exactPermissionDialogShownAndroid: 0 };
  const showExplanation = vi.fn(async (asked: typeof alarmSettings) => {
    // Stores the final answer 2, so the third check neither requests nor explains anything.
    asked.exactPermissionDialogShownAndroid = 2;
  });
  setAlarmPermissionsDialog(showExplanation);
  // Starts as true, so that the last expectation proves that the check overwrites an outdated
  // value.
  currentRunInfo.exactAlarmsAllowed = true;
  await assessExactAlarmsPermissionsAndroid(alarmSettings);
  // The first check moves the setting from 0 to 1 and leaves the dialog for the next one.
  expect([alarmSettings.exactPermissionDialogShownAndroid, showExplanation.mock.calls.length]).toEqual([1, 0]);
  await assessExactAlarmsPermissionsAndroid(alarmSettings);
  await assessExactAlarmsPermissionsAndroid(alarmSettings);
  expect([requestPermission.mock.calls.length, showExplanation.mock.calls.length]).toEqual([1, 1]);
  expect(currentRunInfo.exactAlarmsAllowed).toBe(false);
});

test("accepts a granted permission without a dialog", async () => {
  const alarmSettings = { exactPermissionDialogShownAndroid: 1 };
  await assessExactAlarmsPermissionsAndroid(alarmSettings);
  expect([currentRunInfo.exactAlarmsAllowed, alarmSettings.exactPermissionDialogShownAndroid]).toEqual([true, 1]);
});

// The last two rows have no entry in the title table. Keys are case-sensitive, so "Travel" gets
// the general title and the prefixed tag. "constructor" exists on every plain object's prototype,
// and a lookup without the own-property check would return a function as the title.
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
    await testDevice.alarms.setAlarm({
      id,
      at: clock.now() + 60_000,
      kind: "alarm",
      message: "",
      vibrate: false,
      silent: true,
    });
  }
  await testDevice.settings.put("kuvo_iosAlarmMetadata", '{"loot_alarm_rangers":{"a":1},"other":{}}');
  await AlarmKitServiceIos.cancelAlarm("loot_alarm_rangers");
  expect((await testDevice.alarms.getScheduledAlarms()).map(({ id }) => id)).toEqual(["other"]);
  expect([...(await prefs.getIosAlarmMetadata()).keys()]).toEqual(["other"]);

  // The details are removed only after the platform has cancelled the alarm, so this rejection
  // leaves them in place. The error is logged and not passed on, otherwise the next line would
  // throw.
  testDevice.alarms.cancelAlarm = () => Promise.reject(new Error("no clock app"));
  await AlarmKitServiceIos.cancelAlarm("other");
  expect([...(await prefs.getIosAlarmMetadata()).keys()]).toEqual(["other"]);
});
