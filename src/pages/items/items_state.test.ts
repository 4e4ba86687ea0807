import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Item } from "../../models/items/items_model.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import type { ItemsById } from "../../providers/items/item_catalogue.ts";
import { prefs } from "../../services/prefs.ts";
import { standIn, type TestApp, testApp } from "../../testing.ts";
import { ItemsState } from "./items_state.ts";

const item = (name: string, values: Partial<Item>): Item => ({ ...Item.empty(), name, type: "OTHER", ...values });
const items = new Map([
  ["9", item("apron", { type: "CLOTHING", marketValue: 30, circulation: 5 })],
  ["10", item("Teapot", { marketValue: 20, circulation: 900 })],
  ["112", item("Boots", { type: "CLOTHING", marketValue: 30, circulation: 40 })],
  // Of a kind that the app doesn't know.
  ["2", item("Urn", { type: null, marketValue: 5, circulation: 1 })],
]);

let app: TestApp;
let answer: ItemsById | ApiError;
beforeEach(async () => {
  app = await testApp();
  answer = items;
  standIn("ItemCatalogue", { get: async () => answer, lastError: null });
});
afterEach(() => app.end());

async function open() {
  const page = new ItemsState();
  await page.load();
  return page;
}
const names = (entries: ItemsState["found"]) => entries.map(({ name }) => name).join(" ");

test.each([
  ["", "Boots Teapot Urn apron"],
  ["ownedDes", "Boots Teapot Urn apron"],
  ["from a later version", "apron Urn Teapot Boots"],
  ["categoryAsc", "Boots apron Teapot Urn"],
  ["valueDes", "Boots apron Teapot Urn"],
  ["totalValueDes", "Teapot Boots apron Urn"],
  ["circulationAsc", "Urn apron Boots Teapot"],
  ["idAsc", "Urn apron Teapot Boots"],
])("stored as %o, the order is %s", async (stored, order) => {
  await prefs.setItemsSort(stored);
  expect(names((await open()).found)).toBe(order);
});

test("order, pins and hidden kinds are there again on the next visit; a pin that the game has no more is forgotten", async () => {
  await prefs.setPinnedItems(["112", "77"]);
  const page = await open();
  page.sortBy("idDes");
  page.pin("9");
  page.showCategory("CLOTHING", false);
  await vi.waitFor(async () => expect(await prefs.getHiddenItemsCategories()).toEqual(["CLOTHING"]));
  expect(await prefs.getPinnedItems()).toEqual(["112", "9"]);
  const next = await open();
  // What is pinned stays, whatever is hidden or searched for.
  next.searchFor("x");
  expect([names(next.pinned), names(next.found)]).toEqual(["Boots apron", ""]);
  next.searchFor("");
  expect(names(next.found)).toBe("Teapot Urn");
  next.unpin("112");
  next.showAll(true);
  expect([names(next.pinned), names(next.found)]).toEqual(["apron", "Boots Teapot Urn"]);
  next.showAll(false);
  expect(names(next.found)).toBe("");
  next.showCategory("OTHER", true);
  expect(names(next.found)).toBe("Teapot Urn");
});

test("a search looks through names and ids, and takes what a phone's keyboard makes of it", async () => {
  const page = await open();
  const finds = (text: string) => {
    page.searchFor(text);
    return names(page.found);
  };
  expect([finds("TEA"), finds("Teapot "), finds("1"), finds("12")]).toEqual([
    "Teapot",
    "Teapot",
    "Boots Teapot",
    "Boots",
  ]);
});

test("without an answer the page says why, and can ask again", async () => {
  answer = new ApiError({ errorId: 2 });
  standIn("ItemCatalogue", { get: async () => answer, lastError: answer });
  const page = await open();
  expect([page.isLoaded, page.fault?.zendraErrorDetails]).toEqual([false, "incorrect Key"]);
  answer = items;
  standIn("ItemCatalogue", { get: async () => answer, lastError: null });
  await page.load();
  expect([page.isLoaded, page.fault]).toEqual([true, null]);
});
