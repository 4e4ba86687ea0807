import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { prefs } from "../../services/prefs.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { StockChoices } from "./stock_choices.ts";

let app: TestApp;
beforeEach(async () => {
  app = await testApp();
});
afterEach(() => app.end());

const inMexico = { id: 5, name: "Tea", quantity: 3, cost: 70, countryCode: "mex", country: "MEXICO", lastUpdated: 0 };
const tea = { ...inMexico, itemType: "DRUG" } as PricedStock;
const inCanada: PricedStock = { ...tea, countryCode: "can", country: "CANADA" };
async function createLoadedChoices() {
  const choices = new StockChoices();
  await choices.whenLoaded;
  return choices;
}

test("keeps the filter of each country when their order changes, also after a restart", async () => {
  const choices = await createLoadedChoices();
  choices.showCountry(null, false);
  expect(choices.countriesText).toBe("NONE");
  choices.showCountry("ARGENTINA", true);
  choices.showCountry("MEXICO", true);
  expect(choices.countriesText).toBe("ARG, MEX");
  choices.toggleCountryOrder();
  expect(choices.countriesText).toBe("MEX, ARG");
  await vi.waitFor(async () => {
    expect((await prefs.getStockCountryFilter()).join("")).toBe("100001000000");
    expect(await prefs.getCountriesAlphabeticalFilter()).toBe(false);
  });
  const again = await createLoadedChoices();
  expect([again.countriesText, again.isShown(tea), again.isShown(inCanada)]).toEqual(["MEX, ARG", true, false]);
  again.showCountry(null, true);
  expect(again.countriesText).toBe("ALL");
});

test("hides a stock in one country or an item everywhere, and shows it again with one tap", async () => {
  const choices = await createLoadedChoices();
  choices.hideStock(tea);
  choices.hideStock({ ...tea, cost: 80 });
  expect([choices.isShown(tea), choices.isShown(inCanada), choices.hiddenStocks.length]).toEqual([false, true, 1]);
  await vi.waitFor(async () => expect(await prefs.getHiddenForeignStocks()).toHaveLength(1));
  expect(await prefs.getHiddenForeignStocks()).toEqual([
    '{"id":5,"name":"Tea","quantity":3,"cost":70,"countryCode":"mex"}',
  ]);
  const again = await createLoadedChoices();
  again.unhideStock(again.hiddenStocks[0]!);
  again.setItemHidden(5, true);
  expect([again.isShown(tea), again.isShown(inCanada)]).toEqual([false, false]);
  again.setItemHidden(5, false);
  expect([again.isShown(tea), again.isShown(inCanada)]).toEqual([true, true]);
});

test("understands values from older versions, and skips unreadable ones", async () => {
  await prefs.setStockTypeFilter(["1", "0", "1", "1"]);
  await prefs.setStockSort("inventoryQuantity");
  await prefs.setBlacklistedForeignStockItems(["7", "x"]);
  await prefs.setHiddenForeignStocks(["{", '{"id":5,"countryCode":"mex"}']);
  const choices = await createLoadedChoices();
  expect(choices).toMatchObject({ sort: "country", kindsText: "Flowers, Drugs, OC Items, Others", hiddenItemIds: [7] });
  expect(choices.hiddenStocks).toMatchObject([{ id: 5, countryCode: "mex" }]);
  await prefs.setStockSort("by smell");
  expect((await createLoadedChoices()).sort).toBe("name");
});

test("adds a choice to the stored ones if these are still loading", async () => {
  await prefs.setStockTypeFilter(["0", "1", "1", "1", "1"]);
  const choices = new StockChoices();
  choices.showKind("Drugs", false);
  await choices.whenLoaded;
  await vi.waitFor(async () => expect((await prefs.getStockTypeFilter()).join("")).toBe("01011"));
  expect(choices.isShown({ ...tea, itemType: "TOOL" })).toBe(true);
  choices.showKind("OC Items", false);
  expect([choices.isShown({ ...tea, itemType: "TOOL" }), choices.isShown({ ...tea, itemType: "MELEE" })]).toEqual([
    false,
    true,
  ]);
});
