/*
 * Tests the items page's state without rendering anything. Each test gets a new app and a mocked
 * catalogue of four items, opens a page state, calls its methods and compares the names in the
 * resulting lists. Settings are checked by opening a second state in the same test, which has to
 * restore what the first one saved.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Item } from "../../models/items/items_model.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { GameItemsPageState } from "./items_state.ts";

const createItem = (name: string, values: Partial<Item>): Item => ({
  ...Item.createEmptyRecord(),
  name,
  type: "OTHER",
  ...values,
});
/**
 * Chosen to tell similar orders apart. The ids 2, 9, 10 and 112 would sort differently as text,
 * "apron" is lower-case, and apron and Boots share a market value.
 */
const items = new Map([
  ["9", createItem("apron", { type: "CLOTHING", marketValue: 30, circulation: 5 })],
  ["10", createItem("Teapot", { marketValue: 20, circulation: 900 })],
  ["112", createItem("Boots", { type: "CLOTHING", marketValue: 30, circulation: 40 })],
  // Adds an item whose type the app doesn't know.
  ["2", createItem("Urn", { type: null, marketValue: 5, circulation: 1 })],
]);

let app: TestApp;
let catalogueResponse: ItemsById | ApiError;
beforeEach(async () => {
  app = await createTestApp();
  catalogueResponse = items;
  // Reads the variable on each call, so a test can change the answer after the mock is registered.
  registerMock("ItemCatalogue", { getItems: async () => catalogueResponse, lastRequestError: null });
});
afterEach(() => app.end());

/**
 * Waits for loading, so the lists and the stored settings are ready when a test gets the state.
 */
async function openPage() {
  const page = new GameItemsPageState();
  await page.load();
  return page;
}
const joinNames = (entries: GameItemsPageState["filteredUnpinnedItems"]) =>
  entries.map(({ displayName }) => displayName).join(" ");

// For "totalValueDes", value times circulation gives Teapot 18,000, Boots 1,200, apron 150 and Urn
// 5. "ownedDes" falls back to ascending names, with capitals before small letters, and an unknown
// text to descending names. An item without a type comes last by category.
test.each([
  ["", "Boots Teapot Urn apron"],
  ["ownedDes", "Boots Teapot Urn apron"],
  ["from a later version", "apron Urn Teapot Boots"],
  ["categoryAsc", "Boots apron Teapot Urn"],
  ["valueDes", "Boots apron Teapot Urn"],
  ["totalValueDes", "Teapot Boots apron Urn"],
  ["circulationAsc", "Urn apron Boots Teapot"],
  ["idAsc", "Urn apron Teapot Boots"],
])("uses the order %s for the stored sort order %o", async (stored, order) => {
  // Has to be stored first, because the state takes over the setting while it opens.
  await prefs.setItemsSort(stored);
  expect(joinNames((await openPage()).filteredUnpinnedItems)).toBe(order);
});

test("restores sorting, pins and hidden categories, and drops pins of items that no longer exist", async () => {
  // No item in the catalogue has the id 77, so this pin has to be gone after loading.
  await prefs.setPinnedItems(["112", "77"]);
  const page = await openPage();
  page.sortBy("idDes");
  page.pinItem("9");
  page.setCategoryShown("CLOTHING", false);
  // The setters don't return a promise for their saving, so the test polls until the last change
  // is stored.
  await vi.waitFor(async () => expect(await prefs.getHiddenItemsCategories()).toEqual(["CLOTHING"]));
  expect(await prefs.getPinnedItems()).toEqual(["112", "9"]);
  const reopenedPage = await openPage();
  // Searches for a text that no item contains. Pinned items are shown anyway.
  reopenedPage.searchFor("x");
  // Both pinned items are in the hidden category and don't match the search, yet they stay
  // visible.
  expect([joinNames(reopenedPage.pinnedItems), joinNames(reopenedPage.filteredUnpinnedItems)]).toEqual([
    "Boots apron",
    "",
  ]);
  reopenedPage.searchFor("");
  // Descending ids, as chosen in the first state: 10, then 2.
  expect(joinNames(reopenedPage.filteredUnpinnedItems)).toBe("Teapot Urn");
  reopenedPage.unpinItem("112");
  reopenedPage.setAllCategoriesShown(true);
  // Boots returns to its sorted place in the list, since 112 is the highest id. The other pin is
  // unaffected.
  expect([joinNames(reopenedPage.pinnedItems), joinNames(reopenedPage.filteredUnpinnedItems)]).toEqual([
    "apron",
    "Boots Teapot Urn",
  ]);
  reopenedPage.setAllCategoriesShown(false);
  expect(joinNames(reopenedPage.filteredUnpinnedItems)).toBe("");
  reopenedPage.setCategoryShown("OTHER", true);
  // Urn has no type but appears with "OTHER", so items of unknown type are filtered under that
  // category.
  expect(joinNames(reopenedPage.filteredUnpinnedItems)).toBe("Teapot Urn");
});

test("searches names and ids, ignoring case and the trailing space that phone keyboards add", async () => {
  const page = await openPage();
  const searchNames = (text: string) => {
    page.searchFor(text);
    return joinNames(page.filteredUnpinnedItems);
  };
  // "1" is found in the ids 10 and 112. "12" matches only the end of 112, which shows that ids are
  // searched at any position.
  expect([searchNames("TEA"), searchNames("Teapot "), searchNames("1"), searchNames("12")]).toEqual([
    "Teapot",
    "Teapot",
    "Boots Teapot",
    "Boots",
  ]);
});

test("shows why loading failed, and can load again", async () => {
  catalogueResponse = new ApiError({ errorId: 2 });
  // Registered again because `lastRequestError` is a plain value, fixed when the mock is created,
  // unlike the answer of `getItems`.
  registerMock("ItemCatalogue", { getItems: async () => catalogueResponse, lastRequestError: catalogueResponse });
  const page = await openPage();
  expect([page.isLoaded, page.lastRequestError?.zendraErrorDetails]).toEqual([false, "incorrect Key"]);
  catalogueResponse = items;
  registerMock("ItemCatalogue", { getItems: async () => catalogueResponse, lastRequestError: null });
  // Uses the same state object, so a successful load also has to clear the earlier error.
  await page.load();
  expect([page.isLoaded, page.lastRequestError]).toEqual([true, null]);
});
