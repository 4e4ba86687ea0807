/*
 * Checks which word the stock card puts before the return time: "home" for a player who is already
 * in the stock's country, "back" for one who is elsewhere. Each case registers a faked player
 * status and renders one card for a stock in Japan. It then reads the paragraph that contains
 * "there", where both times stand.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { StockCard } from "./stock_card.tsx";

const stock = { id: 5, key: "jap-5", name: "Tea", country: "JAPAN", countryFullName: "Japan", quantity: 1, cost: 9 };

test.each([
  ["Japan", /home \d/],
  ["Mexico", /back \d/],
  ["Zendra", /back \d/],
])("labels the return trip correctly for a player from %s", async (destination, expectedText) => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  // A start one minute ago with no time left describes a player who has landed, so the destination
  // is where they are now.
  const travel = { destination, timestamp: clock.getEpochSeconds() - 60, time_left: 0 };
  const json = readJsonObject(JSON.stringify({ cooldowns: {}, travel }));
  registerMock("OwnStatusController", { statusModel: BarsStatusCooldownsModel.fromJson(json) });
  registerMock("FirestoreHelper", { user: null });
  const pageState = new ForeignStockPageState();
  // The card reads stockData without a null check, so it must be set before rendering.
  pageState.stockData = { source: "ovik", timestamp: 0, stockListOfAllCountries: [] };
  render(<StockCard pageState={pageState} stock={stock as PricedStock} onFlagTap={() => undefined} />);
  expect(screen.getByText("there", { exact: false }).textContent).toMatch(expectedText);
});
