/*
 * Checks price alerts from the typed text to the toast after saving, and the stock list that shows
 * them. The tests of entries and price fields need no app, while the others create a test app and
 * end it through onTestFinished. There, a mocked FirestoreHelper takes the place of the cloud, and
 * changing its user or its answers drives each case.
 */
import { expect, onTestFinished, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, registerMock } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { formatStockAlertEntry, parseStockAlertEntry } from "./price_alerts.ts";
import { PriceFieldState } from "./price_field_state.ts";
import { saveAlertsAndShowResult } from "./save_share_alerts.ts";
import { StockMarketState } from "./stock_market_state.ts";

// Entries must be in the form the formatter writes, as each row is checked in both directions:
// "25" would parse too, but 25 is written as "25.0".
test.each([
  ["ABC-G-25.0-L-n", { gain: 25, loss: null }],
  ["ABC-G-n-L-19.99", { gain: null, loss: 19.99 }],
  ["ABC-G-30.5-L-20.0", { gain: 30.5, loss: 20 }],
])("formats and parses the entry %s", (entry, prices) => {
  expect(formatStockAlertEntry("ABC", prices)).toBe(entry);
  expect(parseStockAlertEntry(entry)).toEqual(["ABC", prices]);
});

// "x" is neither a number nor n, and the last entry lacks its loss part.
test.each(["", "AB", "ABC-G-x-L-n", "ABC-G-1.0"])("rejects the invalid entry %j", (entry) => {
  expect(parseStockAlertEntry(entry)).toBeNull();
});

test.each([
  // Columns: alert type, whether in percent, typed text, text in the field, text in the other unit, alert price, error.
  ["gain", false, "220", "220", "+10.00%", 220, ""],
  ["gain", false, "150", "150", "-25.00%", 150, "Must be above 200.0!"],
  ["gain", true, "10", "+10", "$220.00", 220, ""],
  ["loss", true, "15", "-15", "$170.00", 170, ""],
  ["loss", false, "250", "250", "+25.00%", 250, "Must be below 200.0!"],
  ["loss", false, "0", "0", "-100.00%", 0, "Must be above $0!"],
  ["gain", false, "212,335x", "212,33", "+6.17%", 212.33, ""],
  ["gain", false, "", "", "+5.00%", null, ""],
] as const)(
  "a %s alert (percent: %s) typed as %j becomes %s, or %s in the other unit",
  (alertType, isPercent, typedPrice, text, textInOtherUnit, expectedAlert, error) => {
    // The current price is 200, so 10 percent above it is 220. In "212,335x" the comma can't mean
    // thousands, as 212335 is much further from 200 than 212.335, so the third decimal is cut.
    const priceField = new PriceFieldState(alertType, 200, null);
    // The field is still empty here, so only the unit changes.
    if (isPercent) priceField.toggleUnit();
    priceField.setTypedText(typedPrice);
    expect([
      priceField.typedText,
      priceField.textInOtherUnit,
      priceField.alertPrice,
      priceField.checkPriceAndShowError(),
    ]).toEqual([text, textInOtherUnit, expectedAlert, error === ""]);
    expect(priceField.errorMessage).toBe(error);
    // The price must survive the rounding of the percentage: 212.33 turns into "+6.17", which
    // would give 212.34 if it were calculated back.
    priceField.toggleUnit();
    expect(priceField.alertPrice).toBe(expectedAlert);
  },
);

// At a price of 1237, "1,150" is unclear because 1150 is closer than 1.15. For "100,255" the
// factor is about 81 with thousands but 12 without, so it counts as a decimal and is shortened.
test.each([
  ["1,150", "1,150", "Unclear: type 1150 or 1.15!"],
  ["1.150", "1.150", "Unclear: type 1150 or 1.15!"],
  ["1150", "1150", ""],
  ["1 150", "1150", ""],
  ["1,15", "1,15", ""],
  ["100,255", "100,25", ""],
])("refuses a price of which the user may mean a thousand times as much: %s", (typedPrice, text, error) => {
  // Has to be a loss alert, since a gain field resolves such a text by removing the separator.
  const priceField = new PriceFieldState("loss", 1237, null);
  priceField.setTypedText(typedPrice);
  expect([priceField.typedText, priceField.checkPriceAndShowError()]).toEqual([text, error === ""]);
  // An unclear price must also block the change of unit and keep its message.
  if (error) priceField.toggleUnit();
  expect([priceField.errorMessage, priceField.isTypedInPercent]).toEqual([error, false]);
});

test.each([
  ["$1,400", "1400", ""],
  ["1,400", "1400", ""],
  ["1,234.56", "1234.56", ""],
  ["KEY", "700", "Invalid value!"],
  ["", "", ""],
])("changes a set alert only to a number, or deletes it: %j", (pastedText, text, error) => {
  // "1,400" becomes 1400 because 1.4 would be far below the current 650. "KEY" leaves the set 700
  // in place, whereas an empty text clears the field without an error.
  const priceField = new PriceFieldState("gain", 650, 700);
  priceField.setTypedText(pastedText);
  expect([priceField.typedText, priceField.errorMessage]).toEqual([text, error]);
});

// After the refused text the field is empty but still has its error, and this alone keeps the
// check from passing. Clearing the field removes the error, so the deletion is then accepted.
test("doesn't delete a set alert if the user has replaced its price by a text without a number", () => {
  const priceField = new PriceFieldState("gain", 650, 700);
  priceField.setTypedText("");
  priceField.setTypedText("KEY");
  expect(priceField.checkPriceAndShowError()).toBe(false);
  priceField.clearText();
  expect(priceField.checkPriceAndShowError()).toBe(true);
});

test("lists owned shares first, with their profit and price alerts", async () => {
  const app = await createTestApp({ withLocalGame: true });
  onTestFinished(() => app.end());
  the("UserController").apiKey = app.game.firstPlayerApiKey;
  // The unreadable entry in the middle must not keep the ones around it from being applied.
  const cloudUser = {
    stockMarketShares: ["FOG-G-99.5-L-n", "broken", "SOU-G-n-L-9.0"],
  };
  // Simulates an unreachable cloud. Stocks stay hidden then, because each would seem to have no alert.
  registerMock("FirestoreHelper", { user: null, isCloudUnreachable: true });
  const state = new StockMarketState();
  await state.loadStocks();
  expect([state.canShowStocks, state.stocksApiError]).toEqual([false, null]);
  // The stocks aren't loaded again, so the state has to take the alerts from the newly registered
  // helper.
  registerMock("FirestoreHelper", { user: cloudUser });
  expect(state.canShowStocks).toBe(true);
  const { stocks, ownedStockCount } = state;
  expect(stocks.slice(0, 3).map(({ acronym }) => acronym)).toEqual(["SOU", "TEA", "BRS"]);
  expect(ownedStockCount).toBe(2);
  const [firstStock] = stocks;
  const price = firstStock!.currentPrice!;
  // The 3000 shares were bought in two lots, for 43,000 and 18,000, which add up to the 61,000
  // that the percentage is based on.
  const expectedGain = 3000 * price - 2000 * 21.5 - 1000 * 18;
  expect(firstStock).toMatchObject({ sharesOwned: 3000, alertLoss: 9, alertGain: null });
  expect(firstStock!.gain).toBeCloseTo(expectedGain);
  expect(firstStock!.percentageGain).toBeCloseTo((expectedGain / 61_000) * 100);
  expect(stocks.find(({ acronym }) => acronym === "FOG")).toMatchObject({ alertGain: 99.5, alertLoss: null });
});

test("warns when price alerts are switched off, and can switch them on from the warning", async () => {
  const app = await createTestApp();
  onTestFinished(() => app.end());
  const toasts = recordToasts((toast) => toast);
  const cloudUser = { stockMarketNotification: false };
  // The mock changes the same user object that the save reads, so switching alerts on affects the
  // next save.
  registerMock("FirestoreHelper", {
    user: cloudUser,
    addStockMarketShare: async () => true,
    subscribeToStockMarketNotification: async (on: boolean) => {
      cloudUser.stockMarketNotification = on;
      return true;
    },
  });
  await saveAlertsAndShowResult("TEA", { gain: 300, loss: null });
  toasts[0]!.action!.run();
  expect(cloudUser.stockMarketNotification).toBe(true);
  await saveAlertsAndShowResult("TEA", { gain: 310, loss: null });
  // Even with the main switch off, removing both alerts must bring no warning, as there is nothing
  // left to be notified of.
  cloudUser.stockMarketNotification = false;
  await saveAlertsAndShowResult("TEA", { gain: null, loss: null });
  expect(toasts.slice(1).map(({ text, action }) => [text, action])).toEqual([
    ["Saved TEA!", undefined],
    ["TEA has no price alerts", undefined],
  ]);
});

test("doesn't show a save error to the next player", async () => {
  const app = await createTestApp();
  onTestFinished(() => app.end());
  const toasts = recordToasts(({ text }) => text);
  registerMock("FirestoreHelper", {
    async addStockMarketShare() {
      // Changes the player while the save is still running, so its failure belongs to the previous
      // one.
      the("UserController").playerId = 2;
      return false;
    },
  });
  await saveAlertsAndShowResult("TEA", { gain: 300, loss: null });
  expect(toasts).toEqual([]);
});
