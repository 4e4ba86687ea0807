import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { Item } from "../../models/items/items_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { ApiError } from "../api/api_error.ts";
import type { ItemCatalogue, ItemsById } from "../items/item_catalogue.ts";
import { listAllAllowedQuickItems, quickItemListConfigs } from "./quick_item_lists.ts";
import { type PickedItem, QuickItemsProvider } from "./quick_items_provider.ts";

const catalogue: ItemsById = new Map(
  Object.entries({
    1: ["Sleepless Tea", "DRUG"],
    2: ["Frying Pan", "MELEE"],
    3: ["Smoke Bomb", "TEMPORARY"],
    4: ["Box of Tissues", "OTHER"],
    5: ["Ball of String", "OTHER"],
    6: ["Golden Tram Pass", "SPECIAL"],
  } as const).map(([id, [name, type]]) => [id, { ...Item.createEmptyRecord(), name, type }]),
);
let platform: TestPlatform;
let stopLog: () => void;
let catalogueResult: ItemsById | ApiError;
beforeEach(async () => {
  stopLog = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  catalogueResult = catalogue;
  registerAndInitInstance("ItemCatalogue", { getItems: async () => catalogueResult } as ItemCatalogue);
});
afterEach(async () => {
  await platform.end();
  stopLog();
});

const createPickedItem = (number: number, otherFields: Partial<PickedItem> = {}): PickedItem => ({
  itemId: number,
  instanceId: "",
  armoryId: null,
  rowKey: "",
  quantity: null,
  damage: null,
  accuracy: null,
  defense: null,
  ...otherFields,
});
const getNames = ({ quickItems }: QuickItemsProvider) => quickItems.map(({ name }) => name);
const { key, extras } = quickItemListConfigs.own;
const loadStoredItems = async () => ((await platform.settings.get(key)) as string[]).map(readJsonObject);

test("keeps one entry for a stack and one for each weapon, and updates quantities, also after a restart", async () => {
  const provider = new QuickItemsProvider("own");
  const pickedTea = createPickedItem(1, { rowKey: "g1", quantity: 3 });
  expect(await provider.addPickedItem(pickedTea)).toBe("added");
  expect(await provider.addPickedItem({ ...pickedTea, quantity: 5 })).toBe("duplicate");
  const panDetails = { rowKey: "g2", quantity: 2, damage: 20.5 };
  for (const instanceId of ["81", "82"])
    expect(await provider.addPickedItem(createPickedItem(2, { ...panDetails, instanceId }))).toBe("added");
  expect(await provider.addPickedItem(createPickedItem(2, { instanceId: "81", accuracy: 50 }))).toBe("duplicate");
  expect(await provider.addPickedItem(createPickedItem(3))).toBe("added");
  await provider.updateInstanceId(3, "900");
  expect(await provider.addPickedItem(createPickedItem(3))).toBe("duplicate");
  for (const itemId of [5, 6, 99])
    expect(await provider.addPickedItem(createPickedItem(itemId)), `${itemId}`).toBe("missing");
  expect(await provider.addPickedItem(createPickedItem(4))).toBe("added");

  await provider.updateQuantity("Frying Pan", 2, true);
  await provider.updateQuantity("Smoke Bomb", 0, null);
  await provider.updateQuantity("Sleepless Tea", 0, null);
  const expected = [
    { name: "Sleepless Tea", inventory: 0, isGrouped: true },
    { name: "Frying Pan", instanceId: "81", damage: 20.5, accuracy: 50, inventory: null, isGrouped: false },
    { name: "Frying Pan", instanceId: "82", inventory: null },
    { name: "Smoke Bomb", instanceId: "900", inventory: null },
    { name: "Box of Tissues" },
  ];
  expect(provider.quickItems).toMatchObject(expected);
  await vi.waitFor(async () => expect((await loadStoredItems())[0]!.get("inventory")).toBe(0));
  const restartedProvider = new QuickItemsProvider("own");
  await restartedProvider.whenLoaded;
  expect(restartedProvider.quickItems).toMatchObject(expected);
});

test("adds an item picked during loading to the stored list, and sets unreadable entries aside", async () => {
  const createStoredText = (otherFields: string) => `{"name":"Sleepless Tea","number":1,${otherFields}}`;
  const unreadable = [createStoredText('"number":"1"'), '{"name":"Loadout 12","isLoadout":true,"loadoutNumber":12}'];
  await platform.settings.put(key, [
    ...unreadable,
    createStoredText('"itemType":"Drug"'),
    createStoredText('"itemType":"Drug"'),
  ]);
  const backUpUnreadableData = vi.spyOn(platform.storageProblemReporter, "backUpUnreadableData");
  const own = new QuickItemsProvider("own");
  expect(await own.addPickedItem(createPickedItem(3))).toBe("added");
  expect(getNames(own)).toEqual(["Sleepless Tea", "Smoke Bomb"]);
  expect(backUpUnreadableData.mock.calls.map(([, text]) => text)).toEqual(unreadable);
});

test("returns the API error when the item catalogue can't be fetched", async () => {
  catalogueResult = new ApiError({ errorId: 9 });
  const own = new QuickItemsProvider("own");
  expect(await own.addPickedItem(createPickedItem(1))).toBe(catalogueResult);
  expect(own.quickItems).toEqual([]);
});

test("reorders, renames and removes loadouts, and rejects duplicates", async () => {
  const own = new QuickItemsProvider("own");
  await own.whenLoaded;
  for (const loadout of [0, 1, 2, 0]) own.addItem(extras[loadout]!);
  own.moveItem(0, 2);
  own.renameLoadout(3, "War kit");
  expect(own.quickItems.map(({ loadoutName }) => loadoutName)).toEqual(["Loadout 2", "War kit", "Loadout 1"]);
  own.removeItem(extras[2]!);
  expect(getNames(own)).toEqual(["Loadout 2", "Loadout 1"]);
  own.removeAllItems();
  await vi.waitFor(async () => expect(await loadStoredItems()).toEqual([]));
});

test("offers the armoury's usable items by name, and stores the faction's list separately", async () => {
  expect(listAllAllowedQuickItems("faction", catalogue).map(({ name }) => name)).toEqual([
    "Box of Tissues",
    "Golden Tram Pass",
    "Sleepless Tea",
  ]);
  await platform.settings.put(quickItemListConfigs.faction.key, [
    '{"name":"Faction points refill","number":0}',
    '{"name":"Faction nerve refill","isNervePoints":true}',
  ]);
  const reportDamage = vi.spyOn(platform.storageProblemReporter, "backUpUnreadableData");
  const faction = new QuickItemsProvider("faction");
  await faction.whenLoaded;
  expect(getNames(faction)).toEqual(["Faction nerve refill"]);
  // The obsolete refill isn't reported as damaged data.
  expect(reportDamage).not.toHaveBeenCalled();
  expect(quickItemListConfigs.faction.extras.map(faction.hasItem)).toEqual([false, true]);
});
