import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { action, observable } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { readHistory } from "../../services/travel/restocks.ts";
import { standIn, testApp } from "../../testing.ts";
import { setToaster } from "../../utils/toasts.ts";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { StockDetails } from "./stock_details.tsx";

test("a restock alert that is off again by the time the cloud has stored it brings no advice on it", async () => {
  const app = await testApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  const told = vi.fn();
  setToaster(told);
  const user = observable({ foreignRestockNotification: false, restockActiveAlerts: {} as Record<string, number> });
  const stored: ((isDone: boolean) => void)[] = [];
  const updateActiveRestockAlerts = action((entries: Record<string, number | null>) => {
    for (const [name, since] of Object.entries(entries)) {
      if (since === null) delete user.restockActiveAlerts[name];
      else user.restockActiveAlerts[name] = since;
    }
    return new Promise<boolean>((done) => stored.push(done));
  });
  standIn("FirestoreHelper", { user, updateActiveRestockAlerts });
  vi.spyOn(ForeignStockPageState.prototype, "pastOf").mockReturnValue(readHistory({}));
  const stock = { id: 5, name: "Tea", countryCode: "jap", country: "JAPAN", countryFullName: "Japan", quantity: 1 };
  render(<StockDetails state={new ForeignStockPageState()} stock={stock as PricedStock} />);

  const tapAll = async (times: number) => {
    for (let tap = 0; tap < times; tap++) fireEvent.click(screen.getByRole("switch"));
    for (const tell of stored.splice(0)) tell(true);
    await new Promise((done) => setTimeout(done));
  };
  await tapAll(2);
  expect(told).not.toHaveBeenCalled();
  await tapAll(1);
  expect(told).toHaveBeenCalledOnce();
});
