/*
 * Checks the delay options, the reminder ids and the dialog that sets reminders for a departure.
 * The dialog runs against a test app whose pending notifications and alarms can be read back, with
 * the clock stopped so that times can be compared exactly. Much of the work goes on after a tap or
 * even after the dialog is gone, so the tests wait for a result or for the reminders to be idle
 * before they compare.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { Item } from "../../models/items/items_model.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import {
  decodeDepartureReminderId,
  getDepartureReminderId,
  getPossibleDelayMinutes,
} from "../../services/travel/delayed_departures.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts } from "../../utils/testing.ts";
import DelayedTravelDialog from "./delayed_travel_dialog.tsx";

const minuteMs = 60_000;
const nowMs = 1_700_000_000_000;
/**
 * Leaves 60 minutes after the stopped time. With this country and item, the reminder id is 211105,
 * which the tests below expect.
 */
const departure = {
  departureTime: nowMs + 60 * minuteMs,
  country: "UNITED_KINGDOM",
  itemId: 5,
  itemName: "Teapot",
} as const;
let app: TestApp;

beforeEach(async () => {
  app = await createTestApp();
  // The dialog reads this clock to find the possible delays. If it ran on, the options and the
  // minutes below would depend on the speed of the test.
  clock.stopAt(nowMs);
  const items = new Map([["5", { ...Item.createEmptyRecord(), name: "Teapot" }]]);
  registerMock("ItemCatalogue", { getItems: async () => items });
});
afterEach(async () => {
  cleanup();
  await app.end();
  // The clock is shared by everything that imports it, so it must not stay stopped after the test.
  clock.reset();
});

/**
 * Gives each time in minutes from the stopped clock, so that a departure in one hour reads as 60.
 */
const getPendingNotifications = async () =>
  (await app.notifications.getScheduledNotifications()).map(({ id, at, title, body }) => [
    id,
    (at - nowMs) / minuteMs,
    title,
    body,
  ]);
const tapButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test.each([
  [60, [-30, -20, -10, -5, 0, 5, 10, 20, 30]],
  [3, [5, 10, 20, 30]],
  [-40, [30]],
])("offers only shifts into the future: a departure in %i min can move by %j", (minutes, expected) => {
  // With 3 minutes left, "on time" is no longer offered, while 5 minutes later is. A departure 40
  // minutes ago still gets 30, although that is 10 minutes in the past, so the list isn't empty.
  // The dialog relies on this when it falls back to the first entry.
  expect(getPossibleDelayMinutes(nowMs + minutes * minuteMs, nowMs)).toEqual(expected);
});

test("creates a different reminder id for each country and item, from which both can be read again", () => {
  const departures = [
    { country: "CANADA", itemId: 12 },
    { country: "UNITED_KINGDOM", itemId: 12 },
    { country: "ARGENTINA", itemId: 1012 },
  ] as const;
  // The ids consist of 211, a number for the country and the item id: 211-1-12, 211-10-12 and
  // 211-0-1012. Canada's 1 is also the first digit of the UK's 10, so reading an id has to find
  // the right border between country and item.
  expect(departures.map(getDepartureReminderId)).toEqual([211112, 2111012, 21101012]);
  expect(departures.map((call) => decodeDepartureReminderId(getDepartureReminderId(call)))).toEqual([
    { countryName: "Canada", itemId: "12" },
    { countryName: "UK", itemId: "12" },
    { countryName: "Argentina", itemId: "1012" },
  ]);
});

test("shows an existing reminder again, moves it when the user shifts it, and hides its text in discreet mode", async () => {
  const toasts = recordToasts(({ text }) => text);
  // The last steps need this. The dialog is already unmounted when the discreet setting changes,
  // so the pending notification has to be updated without it.
  the("DepartureReminders").reminders.startFollowingSettings();
  render(<DelayedTravelDialog {...departure} />);
  tapButton("Set boarding call notification");
  // The button's name changes from "Set" to "Cancel" once the reminder is set, so finding it means
  // that the notification can be checked.
  await screen.findByRole("button", { name: "Cancel boarding call notification" });
  const texts = ["Your flight to UK is ready for boarding!", "Remember to bring your Teapot import papers!"];
  expect(await getPendingNotifications()).toEqual([[211105, 60, ...texts]]);
  cleanup();

  // Opens the dialog with a changed forecast. The reminder keeps its time until the user shifts it.
  render(<DelayedTravelDialog {...departure} departureTime={nowMs + 77 * minuteMs} />);
  await screen.findByRole("button", { name: "Cancel boarding call notification" });
  // The reminder stays at 60 minutes and the forecast is now 77, which gives -17. This isn't one
  // of the usual steps, so the dialog has to add it to the options.
  expect(screen.getByRole("combobox").textContent).toBe("-17 min");
  expect(await getPendingNotifications()).toEqual([[211105, 60, ...texts]]);
  fireEvent.mouseDown(screen.getByRole("combobox"));
  await act(async () => fireEvent.click(screen.getByRole("option", { name: "-10 min" })));
  // The shift counts from the new forecast and not from the old reminder: 77 - 10 = 67. The id
  // stays the same, so the notification is moved and no second one appears.
  await vi.waitFor(async () => expect(await getPendingNotifications()).toEqual([[211105, 67, ...texts]]));
  const newTime = createFormatterForGivenTime(nowMs + 67 * minuteMs).formatHour;
  await vi.waitFor(() => expect(toasts.at(-1)).toContain(`Boarding call notification set for ${newTime}`));
  cleanup();

  the("SettingsProvider").discreetNotifications = true;
  // Only the texts change; the id and the time must stay.
  await vi.waitFor(async () =>
    expect(await getPendingNotifications()).toEqual([[211105, 67, "Scheduled", "Departure"]]),
  );
  the("SettingsProvider").discreetNotifications = false;
  await vi.waitFor(async () => expect(await getPendingNotifications()).toEqual([[211105, 67, ...texts]]));
});

test("sets the reminder even if the dialog is closed right after the tap", async () => {
  render(<DelayedTravelDialog {...departure} />);
  tapButton("Set boarding call alarm");
  // Unmounting makes the dialog clear its chosen departure while the alarm is still being set. The
  // alarm must get its time all the same.
  cleanup();
  await vi.waitFor(async () =>
    expect(await app.alarms.getScheduledAlarms()).toMatchObject([{ at: nowMs + 60 * minuteMs }]),
  );
  // Checks that the closed dialog's departure time is deleted once the alarm, which has its own copy, has been set.
  await vi.waitFor(() =>
    expect(the("DepartureReminders").reminders.getEventTime(getDepartureReminderId(departure))).toBeNull(),
  );
});

test("sets both reminders if a second dialog is opened before the first reminder is set", async () => {
  // Item 5 leaves in 50 minutes and item 6 in 60, so a reminder that took over the other dialog's
  // time would show up below.
  for (const itemId of [5, 6]) {
    render(<DelayedTravelDialog {...departure} departureTime={nowMs + itemId * 10 * minuteMs} itemId={itemId} />);
    tapButton("Set boarding call notification");
    cleanup();
  }
  await the("DepartureReminders").reminders.waitUntilIdle();
  expect((await getPendingNotifications()).map(([id, minutes]) => [id, minutes])).toEqual([
    [211105, 50],
    [211106, 60],
  ]);
});

test("names the item in an alarm, and doesn't set alarms in the past", async () => {
  // The only delay offered here is 30 minutes, which leads to a time 10 minutes ago, so no alarm
  // may be scheduled.
  const view = render(<DelayedTravelDialog {...departure} departureTime={nowMs - 40 * minuteMs} />);
  await act(async () => tapButton("Set boarding call timer"));
  await the("DepartureReminders").reminders.waitUntilIdle();
  expect(await app.alarms.getScheduledAlarms()).toEqual([]);
  // Changes the departure time in the same mounted dialog. Country and item are the same, and so
  // is the reminder id.
  view.rerender(<DelayedTravelDialog {...departure} />);
  tapButton("Set boarding call alarm");
  await screen.findByRole("button", { name: "Cancel boarding call alarm" });
  expect(await app.alarms.getScheduledAlarms()).toMatchObject([
    { at: nowMs + 60 * minuteMs, message: "Flight Boarding - Teapot" },
  ]);
});
