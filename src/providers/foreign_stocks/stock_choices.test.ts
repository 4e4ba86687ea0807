/*
 * Checks that ForeignStockChoices keeps filters, hidden stocks and the sort order across a
 * restart, copes with incomplete or unreadable stored values, and accepts changes while it is
 * still loading. Each test gets its own app from createTestApp, and a second ForeignStockChoices
 * within a test plays the part of a restart because it loads from the same prefs. The setters
 * return before their value is stored, so the tests poll prefs with vi.waitFor before they rely on
 * what is stored.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { ForeignStockChoices } from "./stock_choices.ts";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(() => app.end());

const teaInMexico = {
  id: 5,
  name: "Tea",
  quantity: 3,
  cost: 70,
  countryCode: "mex",
  country: "MEXICO",
  lastUpdated: 0,
};
const tea = { ...teaInMexico, itemType: "DRUG" } as PricedStock;
const teaInCanada: PricedStock = { ...tea, countryCode: "can", country: "CANADA" };
async function createLoadedChoices() {
  const choices = new ForeignStockChoices();
  await choices.whenLoaded;
  return choices;
}

test("keeps the filter of each country when their order changes, also after a restart", async () => {
  const choices = await createLoadedChoices();
  choices.setCountryShown(null, false);
  expect(choices.shownCountriesText).toBe("NONE");
  choices.setCountryShown("ARGENTINA", true);
  choices.setCountryShown("MEXICO", true);
  expect(choices.shownCountriesText).toBe("ARG, MEX");
  choices.toggleCountriesAlphabetical();
  expect(choices.shownCountriesText).toBe("MEX, ARG");
  await vi.waitFor(async () => {
    // By flight time Mexico comes first and Argentina sixth, so these two switches are 1. The
    // twelfth value follows the eleven countries and is 0 because some of them are hidden.
    expect((await prefs.getStockCountryFilter()).join("")).toBe("100001000000");
    expect(await prefs.getCountriesAlphabeticalFilter()).toBe(false);
  });
  const reloadedChoices = await createLoadedChoices();
  expect([
    reloadedChoices.shownCountriesText,
    reloadedChoices.isStockShown(tea),
    reloadedChoices.isStockShown(teaInCanada),
  ]).toEqual(["MEX, ARG", true, false]);
  reloadedChoices.setCountryShown(null, true);
  expect(reloadedChoices.shownCountriesText).toBe("ALL");
});

test("hides a stock in one country or an item everywhere, and shows it again with one tap", async () => {
  const choices = await createLoadedChoices();
  choices.hideStock(tea);
  // The same id and country at another cost is still the same stock, so the list must keep one
  // entry.
  choices.hideStock({ ...tea, cost: 80 });
  expect([choices.isStockShown(tea), choices.isStockShown(teaInCanada), choices.hiddenStocks.length]).toEqual([
    false,
    true,
    1,
  ]);
  await vi.waitFor(async () => expect(await prefs.getHiddenForeignStocks()).toHaveLength(1));
  // hideStock copies five fields, so country, itemType and lastUpdated don't reach the storage.
  expect(await prefs.getHiddenForeignStocks()).toEqual([
    '{"id":5,"name":"Tea","quantity":3,"cost":70,"countryCode":"mex"}',
  ]);
  const reloadedChoices = await createLoadedChoices();
  reloadedChoices.unhideStock(reloadedChoices.hiddenStocks[0]!);
  reloadedChoices.setItemHiddenEverywhere(5, true);
  expect([reloadedChoices.isStockShown(tea), reloadedChoices.isStockShown(teaInCanada)]).toEqual([false, false]);
  reloadedChoices.setItemHiddenEverywhere(5, false);
  expect([reloadedChoices.isStockShown(tea), reloadedChoices.isStockShown(teaInCanada)]).toEqual([true, true]);
});

test("understands values from older versions, and skips unreadable ones", async () => {
  // The second 0 hides Plushies. OC Items come fifth in storage and have no value here, which
  // counts as shown.
  await prefs.setStockTypeFilter(["1", "0", "1", "1"]);
  await prefs.setStockSort("inventoryQuantity");
  await prefs.setBlacklistedForeignStockItems(["7", "x"]);
  await prefs.setHiddenForeignStocks(["{", '{"id":5,"countryCode":"mex"}']);
  const choices = await createLoadedChoices();
  expect(choices).toMatchObject({
    currentSort: "country",
    shownKindsText: "Flowers, Drugs, OC Items, Others",
    itemIdsHiddenEverywhere: [7],
  });
  expect(choices.hiddenStocks).toMatchObject([{ id: 5, countryCode: "mex" }]);
  // An unknown sort ends up as "name", not as the initial "profit".
  await prefs.setStockSort("by smell");
  expect((await createLoadedChoices()).currentSort).toBe("name");
});

test("adds a choice to the stored ones if these are still loading", async () => {
  await prefs.setStockTypeFilter(["0", "1", "1", "1", "1"]);
  const choices = new ForeignStockChoices();
  // This runs before the stored filter has arrived. It has to wait, or it would start from an
  // empty list and lose the hidden Flowers: 01111 becomes 01011, with Drugs in third place.
  choices.setKindShown("Drugs", false);
  await choices.whenLoaded;
  await vi.waitFor(async () => expect((await prefs.getStockTypeFilter()).join("")).toBe("01011"));
  expect(choices.isStockShown({ ...tea, itemType: "TOOL" })).toBe(true);
  // TOOL belongs to OC Items, while MELEE has no kind of its own and falls under Others, so only
  // the first disappears.
  choices.setKindShown("OC Items", false);
  expect([
    choices.isStockShown({ ...tea, itemType: "TOOL" }),
    choices.isStockShown({ ...tea, itemType: "MELEE" }),
  ]).toEqual([false, true]);
});
