/*
 * Tests the two controls in a stock's open details that outlast a change elsewhere: the departure
 * reminder and the restock alert. Both tests replace the loaded history with an empty one so that
 * the details render at once. The first toggles a reminder around the rendered button, the second
 * holds back the saving of the alert to control what happens during a request.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { action, observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { getDepartureReminderId } from "../../services/travel/delayed_departures.ts";
import { readStockHistory } from "../../services/travel/restocks.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { StockDetails } from "./stock_details.tsx";

/**
 * Holds just the fields these tests need, hence the casts to PricedStock. It has no key, which
 * doesn't matter as the history lookup is mocked.
 */
const stock = { id: 5, name: "Tea", countryCode: "jap", country: "JAPAN", countryFullName: "Japan", quantity: 1 };

test("lets the player cancel a departure reminder after the stock is back", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const statusAtHome = { cooldowns: {}, travel: { destination: "Zendra", timestamp: 0, time_left: 0 } };
  const statusModel = BarsStatusCooldownsModel.fromJson(readJsonObject(JSON.stringify(statusAtHome)));
  registerMock("OwnStatusController", { statusModel });
  registerMock("FirestoreHelper", { user: null });
  // An empty history is still a history, so the component gets past its loading and error
  // messages.
  vi.spyOn(ForeignStockPageState.prototype, "getHistoryIfLoaded").mockReturnValue(readStockHistory({}));
  const departure = { country: "JAPAN", itemId: 5, itemName: "Tea", departureTime: clock.now() + 3_600_000 } as const;
  const departureReminders = the("DepartureReminders");
  // The departure has to be stored first, because the toggle below passes only its id.
  departureReminders.setDepartureChosenInDialog(departure, 0);
  const toggleReminder = () =>
    act(() => departureReminders.reminders.toggleReminder(getDepartureReminderId(departure), "alarm"));
  // Sets the reminder before rendering. Without it the button wouldn't appear, since no take-off
  // time is advised here.
  await toggleReminder();
  render(<StockDetails pageState={new ForeignStockPageState()} stock={stock as PricedStock} />);
  fireEvent.click(screen.getByRole("button", { name: "Remind me to leave for Tea" }));
  // Tapping a set reminder opens the dialog instead of cancelling it directly.
  expect(the("Navigation").dialogs).toMatchObject([{ name: "DelayedTravelDialog", props: { itemId: 5 } }]);
  // The second toggle cancels the reminder, and the button goes with it.
  await toggleReminder();
  expect(screen.queryByRole("button", { name: "Remind me to leave for Tea" })).toBeNull();
});

test("warns that restock alerts are switched off only while an alert is set", async () => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  // The second callback removes a text again, so the array can return to empty when a warning is
  // withdrawn.
  const toastTexts: string[] = recordToasts(
    ({ text }) => text,
    () => void toastTexts.pop(),
  );
  // Observable, so that the switch and the warning react when the test changes these fields.
  const cloudUser = observable({
    foreignRestockNotification: false,
    restockActiveAlerts: {} as Record<string, number>,
  });
  // Collects the unfinished saves, which lets the test tap again before an earlier request has
  // ended.
  const pendingSaves: ((isDone: boolean) => void)[] = [];
  // Changes the alerts at once and resolves later, so the switch moves before the save is
  // confirmed. A null entry deletes the alert.
  const updateActiveRestockAlerts = action((entries: Record<string, number | null>) => {
    for (const [name, since] of Object.entries(entries)) {
      if (since === null) delete cloudUser.restockActiveAlerts[name];
      else cloudUser.restockActiveAlerts[name] = since;
    }
    return new Promise<boolean>((done) => pendingSaves.push(done));
  });
  registerMock("FirestoreHelper", { user: cloudUser, updateActiveRestockAlerts });
  vi.spyOn(ForeignStockPageState.prototype, "getHistoryIfLoaded").mockReturnValue(readStockHistory({}));
  render(<StockDetails pageState={new ForeignStockPageState()} stock={stock as PricedStock} />);

  // Makes all taps first and only then finishes their saves. The final timeout lets the code
  // waiting for those saves run before the expectations.
  const tapAlertSwitch = async (times: number) => {
    for (let tap = 0; tap < times; tap++) fireEvent.click(screen.getByRole("switch"));
    for (const finishSave of pendingSaves.splice(0)) finishSave(true);
    await new Promise((done) => setTimeout(done));
  };
  // On and off again: when the first save ends, the alert is already gone, so no message may
  // appear.
  await tapAlertSwitch(2);
  expect(toastTexts).toEqual([]);
  // The alert now stays on while the main switch is off, which calls for one warning.
  await tapAlertSwitch(1);
  expect(toastTexts).toHaveLength(1);
  // Turning on the main switch makes the warning pointless, so it has to disappear by itself.
  runInAction(() => {
    cloudUser.foreignRestockNotification = true;
  });
  expect(toastTexts).toEqual([]);
});
