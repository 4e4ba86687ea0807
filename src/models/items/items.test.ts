/*
 * Tests the item catalogue, the stored quick items and the sort orders. Most tests pass JSON text
 * through a model and compare the resulting record, or the text written back, so they also pin the
 * order of keys and the number format.
 */
import { expect, test } from "vitest";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { typeValues } from "./item_type.ts";
import { ItemsModel } from "./items_model.ts";
import { ItemsSort, itemsSortTypes } from "./items_sort.ts";
import { QuickItem } from "./quick_item.ts";

test("keeps the order of the item catalogue and writes what it read", () => {
  const createItemJson = (extraFields: string) =>
    '{"name":"Can","description":null,"effect":"","requirement":"","type":"Energy Drink","weapon_type":null,' +
    `"buy_price":5,"sell_price":4,"market_value":3,"circulation":2,"image":null,${extraFields},"tradeable":true}`;
  // The coverage expected in the output: all eleven body parts in declared order, with parts
  // missing from the input as 0.0 and the input's 25 as 25.0.
  const itemJsonStart =
    '"coverage":{"Full Body Coverage":0.0,"Heart Coverage":0.0,"Stomach Coverage":0.0,"Chest Coverage":0.0,' +
    '"Arm Coverage":0.0,"Leg Coverage":0.0,"Groin Coverage":0.0,"Hand Coverage":0.0,"Foot Coverage":0.0,' +
    '"Head Coverage":25.0,"Throat Coverage":0.0}';
  // Id 20 stands before 3. A plain JavaScript object would list 3 first, so the comparison below
  // fails if the order of the response is lost.
  const itemsModel = ItemsModel.fromJson(
    readJsonObject(
      `{"items":{"20":${createItemJson('"coverage":{"Head Coverage":25}')},"3":${createItemJson('"coverage":null')}}}`,
    ),
  );
  const energyDrinkItem = itemsModel.items!.get("20")!;
  expect(energyDrinkItem).toMatchObject({ id: null, inventoryOwned: 0, totalValue: 0, type: "ENERGY_DRINK" });
  // These three fields exist in memory only. Setting them shows that they don't reach the written
  // JSON.
  Object.assign(energyDrinkItem, { id: "20", inventoryOwned: 2, totalValue: 6 });
  expect(writeJson(ItemsModel.toJson(itemsModel))).toBe(
    `{"items":{"20":${createItemJson(itemJsonStart)},"3":${createItemJson('"coverage":null')}}}`,
  );
});

test("reads an unknown category as null, and refuses a catalogue with a value of the wrong type", () => {
  const unknownItems = ItemsModel.fromJson(readJsonObject('{"items":{"1":{"type":"Spaceship"}}}'));
  expect(unknownItems.items!.get("1")!.type).toBeNull();
  expect(writeJson(ItemsModel.toJson(ItemsModel.fromJson(readJsonObject("{}"))))).toBe('{"items":null}');
  // Each fault puts one wrong type into item 1. The error must contain the path to that item.
  for (const fault of ['"name":5', '"buy_price":"5"', '"coverage":{"Arm Coverage":"1"}']) {
    expect(() => ItemsModel.fromJson(readJsonObject(`{"items":{"1":{${fault}}}}`)), fault).toThrow("items.1.");
  }
  expect(typeValues.reverse.size).toBe(26);
});

test("stores a quick item with every key, and reads it without its placeholders", () => {
  const createdItem = QuickItem.create({ name: "Can", itemType: "SUPPLY_PACK", damage: 40 });
  const storedJson = writeJson(QuickItem.toJson(createdItem));
  expect(storedJson).toBe(
    '{"active":false,"visible":true,"number":0,"name":"Can","description":"","inventory":0,"isLoadout":false,' +
      '"loadoutNumber":-1,"loadoutName":"","isEnergyPoints":false,"isNervePoints":false,"itemType":"Supply Pack",' +
      '"instanceId":null,"armoryId":null,"damage":40.0,"accuracy":null,"defense":null,"isGrouped":null}',
  );
  const readQuickItem = (text: string) => QuickItem.fromJson(readJsonObject(text));
  // The placeholders -1 and "" for the loadout are stored, but come back as null.
  expect(readQuickItem(storedJson)).toEqual({ ...createdItem, loadoutNumber: null, loadoutName: null });
  // Text in `damage` gives null instead of an error, and the missing `isLoadout` falls back to
  // false.
  expect(readQuickItem('{"itemType":"Spaceship","damage":"40","accuracy":2}')).toMatchObject({
    active: null,
    isLoadout: false,
    itemType: null,
    damage: null,
    accuracy: 2,
  });
  // Unlike `damage`, `number` doesn't tolerate text.
  expect(() => readQuickItem('{"number":"5"}')).toThrow("number: ");
});

test("has twelve different sort orders, with the first as default", () => {
  const sortDescriptions = itemsSortTypes.map((type) => new ItemsSort(type).description);
  expect(new Set(sortDescriptions).size).toBe(12);
  // Without an argument the type stays null, though the description is that of the first order.
  expect(new ItemsSort()).toEqual({ type: null, description: sortDescriptions[0] });
});
