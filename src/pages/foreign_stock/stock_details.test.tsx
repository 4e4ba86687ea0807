import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { action, observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { getDepartureReminderId } from "../../services/travel/delayed_departures.ts";
import { readStockHistory } from "../../services/travel/restocks.ts";
import { standIn, testApp } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { StockDetails } from "./stock_details.tsx";

const stock = { id: 5, name: "Tea", countryCode: "jap", country: "JAPAN", countryFullName: "Japan", quantity: 1 };

test("lets the player cancel a departure reminder after the stock is back", async () => {
  const app = await testApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const atHome = { cooldowns: {}, travel: { destination: "Zendra", timestamp: 0, time_left: 0 } };
  const statusModel = BarsStatusCooldownsModel.fromJson(readJsonObject(JSON.stringify(atHome)));
  standIn("OwnStatusController", { statusModel });
  standIn("FirestoreHelper", { user: null });
  vi.spyOn(ForeignStockPageState.prototype, "getHistory").mockReturnValue(readStockHistory({}));
  const departure = { country: "JAPAN", itemId: 5, itemName: "Tea", departureTime: clock.now() + 3_600_000 } as const;
  const departures = the("DepartureReminders");
  departures.setPlannedDeparture(departure, 0);
  const toggle = () => act(() => departures.reminders.toggleReminder(getDepartureReminderId(departure), "alarm"));
  await toggle();
  render(<StockDetails state={new ForeignStockPageState()} stock={stock as PricedStock} />);
  fireEvent.click(screen.getByRole("button", { name: "Remind me to leave for Tea" }));
  expect(the("Navigation").dialogs).toMatchObject([{ name: "DelayedTravelDialog", props: { itemId: 5 } }]);
  await toggle();
  expect(screen.queryByRole("button", { name: "Remind me to leave for Tea" })).toBeNull();
});

test("warns that restock alerts are switched off only while an alert is set", async () => {
  const app = await testApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const toastTexts: string[] = recordToasts(
    ({ text }) => text,
    () => void toastTexts.pop(),
  );
  const user = observable({ foreignRestockNotification: false, restockActiveAlerts: {} as Record<string, number> });
  const pendingSaves: ((isDone: boolean) => void)[] = [];
  const updateActiveRestockAlerts = action((entries: Record<string, number | null>) => {
    for (const [name, since] of Object.entries(entries)) {
      if (since === null) delete user.restockActiveAlerts[name];
      else user.restockActiveAlerts[name] = since;
    }
    return new Promise<boolean>((done) => pendingSaves.push(done));
  });
  standIn("FirestoreHelper", { user, updateActiveRestockAlerts });
  vi.spyOn(ForeignStockPageState.prototype, "getHistory").mockReturnValue(readStockHistory({}));
  render(<StockDetails state={new ForeignStockPageState()} stock={stock as PricedStock} />);

  const tapAll = async (times: number) => {
    for (let tap = 0; tap < times; tap++) fireEvent.click(screen.getByRole("switch"));
    for (const tell of pendingSaves.splice(0)) tell(true);
    await new Promise((done) => setTimeout(done));
  };
  await tapAll(2);
  expect(toastTexts).toEqual([]);
  await tapAll(1);
  expect(toastTexts).toHaveLength(1);
  runInAction(() => {
    user.foreignRestockNotification = true;
  });
  expect(toastTexts).toEqual([]);
});
