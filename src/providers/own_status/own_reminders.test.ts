import { expect, onTestFinished, test } from "vitest";
import { createTestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import type { DataForEventTimes } from "../../services/event_times.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { OwnReminders } from "./own_reminders.ts";
import { allProfileNotifications } from "./profile_notifications.ts";

test("never names the event in a discreet reminder", async () => {
  const platform = await createTestPlatform();
  onTestFinished(platform.end);
  registerMock("UserController", { playerId: 7 });
  registerAndInitInstance("SettingsProvider", new SettingsProvider()).discreetNotifications = true;
  const seconds = 5000;
  const eventTime = clock.getEpochSeconds() + seconds;
  const bar = { current: 0, maximum: 100, increment: 5, interval: 300, ticktime: 1, fulltime: seconds };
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
  const notifications = await platform.notifications.getScheduledNotifications();
  expect(notifications).toHaveLength(allProfileNotifications.length);
  expect(notifications.filter(({ title, body }) => title.length > 3 || body.length > 5)).toEqual([]);
});
