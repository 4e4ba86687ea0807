/*
 * Sets a reminder for every event against a test platform and inspects the notifications that end
 * up scheduled. One test checks that discreet texts stay too short to name an event, the other
 * that hiding an event cancels its reminder alone. Both start from `setAllReminders`, which hands
 * back the settings object so that a test can change it later.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import type { DataForEventTimes } from "../../services/event_times.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { OwnReminders } from "./own_reminders.ts";
import { allProfileNotifications } from "./profile_notifications.ts";

/** Sets a reminder for each event of the user. */
async function setAllReminders() {
  const platform = await createTestPlatform();
  onTestFinished(platform.end);
  registerMock("UserController", { playerId: 7 });
  // The reminders read their settings through the registry, so the instance changed here has to be
  // the registered one.
  const settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  settings.discreetNotifications = true;
  const seconds = 5000;
  const eventTime = clock.getEpochSeconds() + seconds;
  const bar = { current: 0, maximum: 100, increment: 5, interval: 300, ticktime: 1, fulltime: seconds };
  // Travel, hospital, jail, education, virus and war take a point in time, while cooldowns and
  // bars take a duration. The cast allows leaving out fields such as `serverTime`, without which
  // durations count from the clock.
  const eventData = {
    profile: {
      travel: { timestamp: eventTime },
      states: { hospitalTimestamp: eventTime, jailTimestamp: eventTime },
      cooldowns: { drug: seconds, medical: seconds, booster: seconds },
      ...{ energy: bar, nerve: bar, life: bar },
      icons: { icon17: "Waiting for a race to start - 0 days, 1 hour, 2 minutes and 3 seconds" },
    },
    miscProfile: { education: { current: { until: eventTime } } },
    virus: { until: eventTime },
    rankedWar: { war: { start: eventTime } },
    chosenReminderLevels: { energy: 0, nerve: 0 },
  } as DataForEventTimes;
  const ownReminders = new OwnReminders(() => eventData);
  for (const event of allProfileNotifications) await ownReminders.toggleReminder(event);
  const getScheduledNotifications = () => platform.notifications.getScheduledNotifications();
  // Makes sure that the list is complete, since the check for discreet texts would also pass on an
  // empty one.
  expect(await getScheduledNotifications()).toHaveLength(allProfileNotifications.length);
  return { settings, ownReminders, getScheduledNotifications };
}

test("never names the event in a discreet reminder", async () => {
  const notifications = await (await setAllReminders()).getScheduledNotifications();
  // A title like "Med" and a body like "Start" just fit the limits. Comparing with an empty list
  // shows the offending notifications when the test fails.
  expect(notifications.filter(({ title, body }) => title.length > 3 || body.length > 5)).toEqual([]);
});

test("cancels the reminder of an event that the user hides on the dashboard, and tells the user", async () => {
  const { settings, ownReminders, getScheduledNotifications } = await setAllReminders();
  const toasts = recordToasts(({ text }) => text);
  // Following starts before the setting changes, and the function it returns ends it after the
  // test.
  onTestFinished(ownReminders.reminders.startFollowingSettings());
  settings.virusBarEnabled = false;
  // The cancellation happens asynchronously, so the check is repeated until it holds. Both lists
  // are sorted because the order of scheduling doesn't matter.
  await vi.waitFor(async () =>
    expect((await getScheduledNotifications()).map(({ payload }) => payload).sort()).toEqual(
      allProfileNotifications.filter((event) => event !== "virus").sort(),
    ),
  );
  await vi.waitFor(() => expect(toasts).toContain("Virus notification cancelled!"));
});
