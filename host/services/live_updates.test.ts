/*
 * Checks how live updates start, change, end and stay away once they are over, with a new test
 * platform for each test. The clock stands still at a fixed time and the tests step it by hand, so
 * the stages of a flight pass without real waiting. Effects that nothing awaits, such as the
 * handling of a dismissal, are polled with `vi.waitFor`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LiveUpdate } from "../../src/platform/live_updates.ts";
import { clock, taskTicker } from "../../src/utils/clock.ts";
import { startBackgroundWork } from "../background.ts";
import { startTestDesktop } from "../desktop/testing.ts";
import { createTestPlatform, type TestPlatform } from "../testing.ts";

const now = 1_700_000_000_000;
const minute = 60_000;
/**
 * Builds a flight that lands at `to` and stays on display for 15 more minutes with the texts of
 * `afterwards`. The body contains `to`, so another landing time also means another text.
 */
const createTrip = (to: number): LiveUpdate => ({
  subject: "JAPAN",
  title: "Traveling to Japan",
  body: `Landing at ${to / minute}`,
  from: now,
  to,
  until: to + 15 * minute,
  afterwards: { title: "Arrived in Japan", body: "" },
});

let device: TestPlatform;
const getShownTitles = async () => (await device.notifications.getShownNotifications()).map(({ title }) => title);

beforeEach(async () => {
  device = await createTestPlatform();
  clock.stopAt(now);
});
afterEach(() => device.end());

test("announces the landing without a client, ends by itself and doesn't come back", async () => {
  const { liveUpdates } = device;
  const update = createTrip(now + 30 * minute);
  expect(await liveUpdates.show("travel", update)).toBe("started");
  clock.step(30 * minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual(["Arrived in Japan"]));
  // Minute 45 is `until`, when the second stage ends as well and the update is remembered as over.
  clock.step(15 * minute);
  await vi.waitFor(async () => expect(await getShownTitles()).toEqual([]));
  expect(await liveUpdates.show("travel", update)).toBe("over");
  // This landing is 270 minutes after the remembered one, far more than the three minutes within
  // which two times count as the same flight.
  expect(await liveUpdates.show("travel", createTrip(now + 300 * minute))).toBe("started");
});

test("keeps a dismissed update away when the game corrects the landing by seconds", async () => {
  const { liveUpdates, notifications } = device;
  await liveUpdates.show("travel", createTrip(now + 30 * minute));
  // A tap opens the app but doesn't remove the live update.
  const { purpose, id } = (await notifications.getShownNotifications())[0]!;
  await notifications.removeOpened(purpose, id);
  await notifications.cancelShownExceptOngoing();
  expect(await getShownTitles()).toEqual(["Traveling to Japan"]);
  await notifications.dismissIfDismissible(purpose, id);
  // The service handles the dismissal in a listener that nobody awaits. Without this wait, the
  // next `show` could still find the update on display and return "updated".
  await vi.waitFor(async () => expect(await liveUpdates.getShownUpdate("travel")).toBeNull());
  // A difference of 4 seconds is below the limit of 180, so this is still the dismissed flight.
  expect(await liveUpdates.show("travel", createTrip(now + 30 * minute + 4000))).toBe("over");
  expect(await getShownTitles()).toEqual([]);
});

test("shows a dismissed wait for a race again only after another race, not after a test", async () => {
  const { liveUpdates, notifications } = device;
  // Has no `to`. Missing times count as 0 on both sides, so the subject alone decides whether this
  // is the dismissed update.
  const waitingUpdate = {
    subject: "waiting",
    title: "Waiting to race",
    body: "Start time pending",
    until: now + 60 * minute,
  };
  await liveUpdates.show("racing", waitingUpdate);
  const { purpose, id } = (await notifications.getShownNotifications())[0]!;
  await notifications.dismissIfDismissible(purpose, id);
  await vi.waitFor(async () => expect(await liveUpdates.getShownUpdate("racing")).toBeNull());
  // A test skips the check for dismissed updates and leaves the remembered one in place, which is
  // why the real update is still "over" after the test has ended.
  expect(await liveUpdates.show("racing", { ...waitingUpdate, isTest: true })).toBe("started");
  await liveUpdates.end("racing");
  expect(await liveUpdates.show("racing", waitingUpdate)).toBe("over");
  // Another subject passes the check, and showing it forgets the dismissed wait. The wait can then
  // replace the race on display, hence "updated" and not "started".
  await liveUpdates.show("racing", { ...waitingUpdate, subject: "racing", title: "Currently racing" });
  expect(await liveUpdates.show("racing", waitingUpdate)).toBe("updated");
});

test("sends a new notification only if the text has changed", async () => {
  const { liveUpdates, notifications } = device;
  const update = createTrip(now + 30 * minute);
  await liveUpdates.show("travel", update);
  // Moves the clock so that `shownAt` tells a new notification (now + 5000) from one that was only
  // updated silently (now).
  clock.step(5000);
  // Only `to` differs here. The spread keeps the old body, which `createTrip` would have changed.
  expect(await liveUpdates.show("travel", { ...update, to: update.to! + 4000 })).toBe("updated");
  const [unchangedNotification] = await notifications.getShownNotifications();
  expect(unchangedNotification).toMatchObject({ shownAt: now, live: { to: update.to! + 4000 } });
  await liveUpdates.show("travel", createTrip(now + 50 * minute));
  expect((await notifications.getShownNotifications())[0]!.shownAt).toBe(now + 5000);
});

test("counts down on the desktop each minute until the user closes the notification there", async () => {
  const desktop = await startTestDesktop(device.folder);
  try {
    startBackgroundWork(device.context, device, vi.fn());
    await device.liveUpdates.show("travel", { ...createTrip(now + 30 * minute), body: "Landing soon" });
    await vi.waitFor(() => expect(desktop.notifications).toHaveLength(1));
    // Both steps are needed: the stopped clock has to move before the countdown, a task that
    // repeats every 60 seconds, is due.
    const oneMinute = async () => {
      clock.step(minute);
      taskTicker.runDueTasks();
      await device.liveUpdates.getShownUpdate("travel");
    };
    await oneMinute();
    // 30 minutes less the one that has passed leaves 29.
    await vi.waitFor(() => expect(desktop.notifications[0]!.body).toBe("Landing soon (00h 29m)"));
    desktop.tapNotification("Traveling to Japan");
    await vi.waitFor(async () =>
      expect(await device.notifications.takeLaunchResponse()).toMatchObject({ payload: "liveTravel" }),
    );
    await oneMinute();
    // 28 minutes remain by now, but the text still says 29, as the countdown leaves a notification
    // alone after the tap.
    expect(desktop.notifications).toEqual([{ title: "Traveling to Japan", body: "Landing soon (00h 29m)" }]);
  } finally {
    await desktop.end();
  }
});
