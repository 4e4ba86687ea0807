/*
 * Checks when a backup reminder is due, using stored preferences in a test app and a stopped
 * clock.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { getDaysSinceBackupIfReminderDue } from "./backup_reminder.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(() => app.end());

const dayMs = 86_400_000;
const nowMs = 1_800_000_000_000;

// Without a backup or an earlier reminder, the time of use decides. Otherwise the later of the two
// events must be 90 days old: a backup 200 days ago with a reminder 10 days ago gives null, but
// with a reminder 90 days ago gives 200.
test.each([
  { used: 604_799, days: null },
  { used: 604_800, days: 0 },
  { used: 9e9, created: 90 * dayMs - 1, days: null },
  { created: 90 * dayMs, days: 90 },
  { created: 200 * dayMs, shown: 10 * dayMs, days: null },
  { created: 200 * dayMs, shown: 90 * dayMs, days: 200 },
  { shown: 90 * dayMs, days: 0 },
])(
  "returns $days days after $used s of use, with the last backup $created ms and the last reminder $shown ms ago",
  async (row) => {
    clock.stopAt(nowMs);
    await prefs.setStatsCumulatedAppUseSeconds(row.used ?? 0);
    // A stored 0 means that it has not happened yet.
    await prefs.setAutoBackupLastLocalCreated(row.created ? nowMs - row.created : 0);
    await prefs.setAutoBackupLastReminderShown(row.shown ? nowMs - row.shown : 0);
    expect(await getDaysSinceBackupIfReminderDue()).toBe(row.days);
  },
);
