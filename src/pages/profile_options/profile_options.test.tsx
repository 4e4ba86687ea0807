/*
 * Runs the options pages against a test platform, operating them by their visible roles and labels
 * and then checking what reached the platform's settings store. Each test gets its own platform
 * and registers its own navigation and settings provider. Tests that need a stored value put it
 * into the store before the provider loads. Writes happen in the background, so the first check
 * after a change usually polls.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerPage } from "../../config/pages.ts";
import { provide, the } from "../../config/registry.ts";
import { Datum, StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { Navigation } from "../../providers/navigation.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { OpenedPages } from "../../widgets/common/opened_pages.tsx";
import { ProfilePageState } from "../profile/profile_page_state.ts";
import { JailAheadOptions, WarAheadOptions } from "./ahead_options.tsx";
import IconsFilterPage from "./icons_filter_page.tsx";
import ProfileNotificationsAndroid from "./profile_notifications_android.tsx";
import ProfileOptionsPage from "./profile_options_page.tsx";
import { getAvailableChartRanges, moveCardAndSaveOrder } from "./profile_options_page_state.ts";

let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  // The log goes to a function that drops it. The returned function undoes this after the test.
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  provide("Navigation", () => new Navigation());
  provide("SettingsProvider", () => new SettingsProvider());
});
afterEach(async () => {
  // The components are unmounted while the platform still exists, since they may use it until
  // then.
  cleanup();
  await platform.end();
  removeLogListener();
});

/**
 * Reads the store directly instead of asking the provider, which shows that a change was really
 * saved and not just kept in memory.
 */
const getStoredSetting = (key: string) => platform.settings.get(key);
const toggleSwitch = (name: string) => fireEvent.click(screen.getByRole("switch", { name }));
const findSelect = (name: string) => screen.getByRole("combobox", { name });
/**
 * The option is looked up after the mouse press, because it belongs to the list that this press
 * opens.
 */
function chooseOption(name: string, option: string) {
  fireEvent.mouseDown(findSelect(name));
  fireEvent.click(screen.getByRole("option", { name: option }));
}

const allRangeLabels = ["3 Months", "6 Months", "1 Year", "2 Years", "3 Years", "All Time"];
// A range is offered when the data spans more months than its threshold. 12 months exceed the
// thresholds 5, 11 and 3 but not 23, so 2 and 3 years are missing. 2 months don't even exceed the
// 3 that "All Time" needs.
test.each([
  [null, allRangeLabels],
  [2, ["3 Months"]],
  [12, ["3 Months", "6 Months", "1 Year", "All Time"]],
  [30, ["3 Months", "6 Months", "1 Year", "2 Years", "All Time"]],
  [40, allRangeLabels],
])("offers suitable chart ranges for %s months of data", (months, labels) => {
  // The newest time stands in the middle, so subtracting the first from the last would give a
  // wrong span. For 2 months the times are 50, 5,184,050 and 60, a span of 5,184,000 seconds or 2
  // × 30 days.
  const timestamps = months === null ? [] : [50, 50 + months * 30 * 86_400, 60];
  const historyPoints = timestamps.map((timestamp) => ({ ...Datum.createEmptyRecord(), timestamp }));
  const { options, hasData } = getAvailableChartRanges({
    ...StatsChartZendraStats.createEmptyRecord(),
    data: historyPoints,
  });
  expect(options.map(([, label]) => label)).toEqual(labels);
  expect(hasData).toBe(months !== null);
});

test("saves changed options immediately, and hides rows that depend on a switched-off option", async () => {
  const props = { user: null, statsChart: null };
  // A value other than 0, so that the reset to 0 by switching the chart off can be seen at the
  // end.
  the("SettingsProvider").setZendraStatsChartDateTime(1234);
  render(<ProfileOptionsPage apiGood={false} {...props} />);
  await screen.findByText("HEADER");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Timings and triggers" }).disabled).toBe(true);
  // Both switches start switched on, so these clicks switch them off.
  toggleSwitch("Show main icons");
  toggleSwitch("Show stats chart");
  chooseOption("Events to show", "100");
  // `queryByText` returns null for a missing row, where `getByText` would throw.
  expect(screen.queryByText("Filter icons")).toBeNull();
  expect(screen.queryByText("Chart range")).toBeNull();
  // The number of events was changed last, so once it is stored the two earlier changes are
  // expected to be there as well.
  await vi.waitFor(async () => expect(await getStoredSetting("kuvo_eventsShowNumber")).toBe(100));
  expect(await getStoredSetting("kuvo_showHeaderIcons")).toBe(false);
  expect(await getStoredSetting("kuvo_zendraStatsChartDateTime")).toBe(0);
});

test("enables the trigger settings when the game's first response arrives while the options are open", async () => {
  registerPage("ProfileOptionsPage", async () => ({ default: ProfileOptionsPage }));
  const dashboard = new ProfilePageState();
  render(<OpenedPages />);
  // `void` discards the method's result, so `act` gets no promise and finishes synchronously.
  act(() => void dashboard.openProfileOptionsPage(null));
  const triggersButton = await screen.findByRole<HTMLButtonElement>("button", { name: "Timings and triggers" });
  expect(triggersButton.disabled).toBe(true);
  // `act` applies the redraw caused by the change before it returns, which lets the next line
  // check the button without waiting.
  act(() => runInAction(() => Object.assign(dashboard, { hasValidData: true })));
  // Looks at the same element as before, so the open page must have been updated in place, not
  // replaced.
  expect(triggersButton.disabled).toBe(false);
});

test("saves the new order when a card is moved", async () => {
  await platform.settings.put("kuvo_ProfileSectionOrder", ["Status", "Bars", "Events"]);
  const settings = the("SettingsProvider");
  await settings.whenLoaded;
  // Taking out index 0 leaves Bars and Events, and inserting at index 2 of that shorter list puts
  // Status at the end.
  moveCardAndSaveOrder(0, 2);
  expect(settings.profileSectionOrder).toEqual(["Bars", "Events", "Status"]);
  await vi.waitFor(async () =>
    expect(await getStoredSetting("kuvo_ProfileSectionOrder")).toEqual(settings.profileSectionOrder),
  );
});

test("saves hidden icons in the order in which they were hidden", async () => {
  // None of the switches used below belongs to this icon, so it has to survive the saving
  // untouched.
  await platform.settings.put("kuvo_iconsFiltered", ["icon999"]);
  await the("SettingsProvider").loadPreferences();
  render(<IconsFilterPage />);
  // Loan is switched twice, hidden and then shown again, so it must not be in the saved list. Jail
  // comes before Bounty because it was hidden first, not because of its number.
  for (const name of ["Loan", "Jail", "Bounty", "Loan"]) toggleSwitch(name);
  await vi.waitFor(async () =>
    expect(await getStoredSetting("kuvo_iconsFiltered")).toEqual(["icon999", "icon16", "icon13"]),
  );
  expect(screen.queryByRole("button", { name: /^Low life/ })).toBeNull();
});

test("validates and saves notification types and triggers", async () => {
  await platform.settings.put("kuvo_energyNotificationValue", 9);
  await the("SettingsProvider").loadPreferences();
  render(<ProfileNotificationsAndroid energyMax={150} nerveMax={60} />);
  // Expects the maximum, because the stored value 9 is below the slider's minimum.
  await screen.findByText("E150");
  chooseOption("Booster", "Timer");
  fireEvent.click(screen.getByRole("button", { name: "Type the energy trigger" }));
  // The dialog is opened once, before the loop. A refused level has to leave it open, or the next
  // round would not find the field.
  for (const [level, expectedError] of [
    ["", "Cannot be empty!"],
    ["9", "Min is 10!"],
    ["151", "Max is 150!"],
  ]) {
    fireEvent.change(screen.getByLabelText("Trigger"), { target: { value: level } });
    fireEvent.click(screen.getByRole("button", { name: "Set" }));
    expect(screen.getByText(expectedError!)).toBeTruthy();
  }
  // Neither the refused levels nor showing 150 in place of 9 may overwrite the stored value.
  expect(await getStoredSetting("kuvo_energyNotificationValue")).toBe(9);
  // Exactly the minimum, which has to be accepted.
  fireEvent.change(screen.getByLabelText("Trigger"), { target: { value: "10" } });
  fireEvent.click(screen.getByRole("button", { name: "Set" }));
  expect(screen.getByText("E10")).toBeTruthy();
  await vi.waitFor(async () => expect(await getStoredSetting("kuvo_energyNotificationValue")).toBe(10));
  // The type is stored as a code, and "2" stands for the timer.
  expect(await getStoredSetting("kuvo_boosterNotificationType")).toBe("2");
});

test("shows stored notification times that are no longer offered", async () => {
  await platform.settings.put("kuvo_rankedWarAlarmAhead", 0);
  await platform.settings.put("kuvo_jailTimesAhead", 600);
  await the("SettingsProvider").loadPreferences();
  render(<WarAheadOptions />);
  await screen.findByText("Alarm");
  // The stored 0 is displayed as the one-minute option. The check further down makes sure that
  // displaying it, and changing another row, leaves the 0 in the store.
  expect(findSelect("Alarm").textContent).toBe("1 minute");
  chooseOption("Timer", "6 hours");
  // 6 hours × 3,600 seconds = 21,600.
  await vi.waitFor(async () => expect(await getStoredSetting("kuvo_rankedWarTimesAhead")).toBe(21_600));
  expect(await getStoredSetting("kuvo_rankedWarAlarmAhead")).toBe(0);
  // Both pages have selects with the same names, so the first must be gone before the second is
  // searched.
  cleanup();
  render(<JailAheadOptions />);
  await screen.findByText("Timer");
  // The timer's 600 seconds were put into the store above. As no regular option matches, the value
  // itself serves as the label.
  expect(["Notification", "Alarm", "Timer"].map((name) => findSelect(name).textContent)).toEqual([
    "40 seconds",
    "1 minute before",
    "600 seconds",
  ]);
});
