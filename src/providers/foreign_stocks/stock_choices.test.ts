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
async function loaded() {
  const choices = new StockChoices();
  await choices.loaded;
  return choices;
}

test("countries keep their switches when the flags change their order, and both are there after a restart", async () => {
  const choices = await loaded();
  choices.showCountry(null, false);
  expect(choices.countriesText).toBe("NONE");
  choices.showCountry("ARGENTINA", true);
  choices.showCountry("MEXICO", true);
  expect(choices.countriesText).toBe("ARG, MEX");
  choices.turnOrder();
  expect(choices.countriesText).toBe("MEX, ARG");
  await vi.waitFor(async () => {
    expect((await prefs.getStockCountryFilter()).join("")).toBe("100001000000");
    expect(await prefs.getCountriesAlphabeticalFilter()).toBe(false);
  });
  const again = await loaded();
  expect([again.countriesText, again.shows(tea), again.shows(inCanada)]).toEqual(["MEX, ARG", true, false]);
  again.showCountry(null, true);
  expect(again.countriesText).toBe("ALL");
});

test("one country's stock is hidden, or the item everywhere; what was hidden twice comes back at once", async () => {
  const choices = await loaded();
  choices.hide(tea);
  choices.hide({ ...tea, cost: 80 });
  expect([choices.shows(tea), choices.shows(inCanada), choices.hidden.length]).toEqual([false, true, 1]);
  await vi.waitFor(async () => expect(await prefs.getHiddenForeignStocks()).toHaveLength(1));
  expect(await prefs.getHiddenForeignStocks()).toEqual([
    '{"id":5,"name":"Tea","quantity":3,"cost":70,"countryCode":"mex"}',
  ]);
  const again = await loaded();
  again.unhide(again.hidden[0]!);
  again.blacklist(5, true);
  expect([again.shows(tea), again.shows(inCanada)]).toEqual([false, false]);
  again.blacklist(5, false);
  expect([again.shows(tea), again.shows(inCanada)]).toEqual([true, true]);
});

test("what an older version stored is understood, and what can't be read costs nothing else", async () => {
  await prefs.setStockTypeFilter(["1", "0", "1", "1"]);
  await prefs.setStockSort("inventoryQuantity");
  await prefs.setBlacklistedForeignStockItems(["7", "x"]);
  await prefs.setHiddenForeignStocks(["{", '{"id":5,"countryCode":"mex"}']);
  const choices = await loaded();
  expect(choices).toMatchObject({ sort: "country", kindsText: "Flowers, Drugs, OC Items, Others", blacklisted: [7] });
  expect(choices.hidden).toMatchObject([{ id: 5, countryCode: "mex" }]);
  await prefs.setStockSort("by smell");
  expect((await loaded()).sort).toBe("name");
});

test("a choice that is made before the stored ones are there is made on top of them", async () => {
  await prefs.setStockTypeFilter(["0", "1", "1", "1", "1"]);
  const choices = new StockChoices();
  choices.showKind("Drugs", false);
  await choices.loaded;
  await vi.waitFor(async () => expect((await prefs.getStockTypeFilter()).join("")).toBe("01011"));
  expect(choices.shows({ ...tea, itemType: "TOOL" })).toBe(true);
  choices.showKind("OC Items", false);
  expect([choices.shows({ ...tea, itemType: "TOOL" }), choices.shows({ ...tea, itemType: "MELEE" })]).toEqual([
    false,
    true,
  ]);
});
