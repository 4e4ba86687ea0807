import { expect, test } from "vitest";
import { TabsSave, tabSaveModelToJson } from "../models/browser/tab_save_model.ts";
import { PanicTargetModel } from "../models/chaining/panic_target_model.ts";
import { TargetModel } from "../models/chaining/target_model.ts";
import { FactionModel } from "../models/faction/faction_model.ts";
import { QuickItem } from "../models/items/quick_item.ts";
import { allCrimes, QuickCrimeConverter } from "../models/page_tools/crimes.ts";
import { createCustomShortcut, Shortcut } from "../models/shortcuts/shortcut.ts";
import { Stakeout } from "../models/stakeouts/stakeout.ts";
import { ForeignStock } from "../models/travel/foreign_stock_in.ts";
import { quickItemListConfigs } from "../providers/quick_items/quick_item_lists.ts";
import { writeJson } from "../utils/exact_json.ts";
import { decodeUserScriptList, encodeUserScriptList } from "./encoded_scripts.ts";
import { entryDescriptions } from "./entry_descriptions.ts";
import { mergeChange, shortenUnchangedEntries } from "./merge_change.ts";

const createWeaponText = (instanceId: string, damage = 1) =>
  writeJson(QuickItem.toJson(QuickItem.create({ number: 2, itemType: "MELEE", instanceId, damage })));
const createItemText = (instanceId: string) =>
  writeJson(QuickItem.toJson(QuickItem.create({ number: 1, itemType: "DRUG", instanceId })));
const createHiddenStockText = (countryCode: string) =>
  writeJson(ForeignStock.toJson({ id: 1, name: "Camel", quantity: 1, cost: 1, countryCode }));
const createTabsText = (...tabUids: string[]) =>
  tabSaveModelToJson(tabUids.map((tabUid) => ({ ...TabsSave.createEmptyRecord(), tabUid })));

/** The setting says what identifies the list's entries. */
type Case = [
  key: keyof typeof entryDescriptions,
  former: unknown,
  mine: unknown,
  theirs: unknown,
  merged: unknown,
  replacedTexts?: string[],
];

const note = (playerId: number, text: string) => ({ playerId, note: text });
const target = (id: number, life: number, name = `P${id}`) => JSON.stringify({ player_id: id, name, life });
const createCustomShortcutText = (name: string) =>
  writeJson(Shortcut.toJson(createCustomShortcut({ name, url: `/${name}`, iconUrl: "", color: 0, iconColor: null })));
const createLoadoutText = (number: number) => writeJson(QuickItem.toJson(quickItemListConfigs.own.extras[number - 1]!));

const cases: Record<string, Case> = {
  "a value that only this device has changed": ["kuvo_showCases", 1, 2, 1, 2],
  "an entry that this device has added in front": [
    "kuvo_targetsList",
    [target(1, 10)],
    [target(2, 10), target(1, 10)],
    [target(1, 10)],
    [target(2, 10), target(1, 10)],
  ],
  "a value that both have changed": ["kuvo_showCases", 1, 2, 3, 3],
  "a setting that the other device has removed": ["kuvo_ownDetails", "a", "b", undefined, undefined],
  "added and removed entries of a list": [
    "kuvo_iconsFiltered",
    ["a", "b"],
    ["a", "b", "mine"],
    ["b", "theirs"],
    ["b", "theirs", "mine"],
  ],
  "entries that only this device has moved": [
    "kuvo_ProfileSectionOrder",
    ["a", "b", "c"],
    ["c", "a", "b"],
    ["a", "b", "c", "theirs"],
    ["c", "a", "b", "theirs"],
  ],
  "entries that both have moved": [
    "kuvo_ProfileSectionOrder",
    ["a", "b", "c"],
    ["c", "a", "b"],
    ["b", "a", "c"],
    ["b", "a", "c"],
  ],
  "different fields of the same player": [
    "kuvo_targetsList",
    [target(1, 10), target(2, 10)],
    [target(1, 20), target(2, 10)],
    [target(2, 30), target(1, 10, "New name"), target(3, 10)],
    [target(2, 30), target(1, 20, "New name"), target(3, 10)],
  ],
  "shortcuts that the user has created on both devices": [
    "kuvo_activeShortcutsList",
    [createCustomShortcutText("a")],
    [createCustomShortcutText("a"), createCustomShortcutText("mine")],
    [createCustomShortcutText("a"), createCustomShortcutText("theirs")],
    [createCustomShortcutText("a"), createCustomShortcutText("theirs"), createCustomShortcutText("mine")],
  ],
  "loadouts added to the quick items on both devices": [
    "kuvo_quickItemsList_v2",
    [],
    [createLoadoutText(1)],
    [createLoadoutText(2)],
    [createLoadoutText(2), createLoadoutText(1)],
  ],
  "two copies of a weapon": [
    "kuvo_quickItemsList_v2",
    [createWeaponText("81"), createWeaponText("82")],
    [createWeaponText("81", 5), createWeaponText("82")],
    [createWeaponText("81"), createWeaponText("82"), createWeaponText("83")],
    [createWeaponText("81", 5), createWeaponText("82"), createWeaponText("83")],
  ],
  "an item whose instance id the game has changed on both devices": [
    "kuvo_quickItemsList_v2",
    [createItemText("1")],
    [createItemText("2")],
    [createItemText("3")],
    [createItemText("3")],
  ],
  "two equal shortcuts": [
    "kuvo_activeShortcutsList",
    [createCustomShortcutText("a"), createCustomShortcutText("a")],
    [createCustomShortcutText("a"), createCustomShortcutText("a"), createCustomShortcutText("mine")],
    [createCustomShortcutText("a")],
    [createCustomShortcutText("a"), createCustomShortcutText("mine")],
  ],
  "an item that the user has hidden in two countries": [
    "kuvo_hiddenForeignStocks",
    [createHiddenStockText("jap")],
    [createHiddenStockText("jap"), createHiddenStockText("uk")],
    [createHiddenStockText("chi")],
    [createHiddenStockText("chi"), createHiddenStockText("uk")],
  ],
  "tabs opened on both devices": [
    "kuvo_webViewTabs",
    createTabsText("a"),
    createTabsText("a", "mine"),
    createTabsText("a", "theirs"),
    createTabsText("a", "theirs", "mine"),
  ],
  "a removed player whom the other device has refreshed": [
    "kuvo_targetsList",
    [target(1, 10)],
    [],
    [target(1, 20)],
    [],
  ],
  "lists that only make sense as a whole": ["kuvo_stockTypeFilter", ["1", "1"], ["1", "0"], ["0", "0"], ["0", "0"]],
  "a removed profile that the other device has refreshed": ["kuvo_ownDetails", target(1, 10), "", target(1, 20), ""],
  "a removed profile that the other device has replaced": [
    "kuvo_ownDetails",
    target(1, 10),
    "",
    target(2, 20),
    target(2, 20),
  ],
  "notes on different players": [
    "kuvo_playerNotes",
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "a"), note(2, "mine")]),
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs"), note(2, "mine")]),
  ],
  "a note that both have changed": [
    "kuvo_playerNotes",
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "mine")]),
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs")]),
    ["mine"],
  ],
  "a changed note that the other device has deleted": [
    "kuvo_playerNotes",
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "mine")]),
    "[]",
    "[]",
    ["mine"],
  ],
  "a deleted note that the other device has changed": [
    "kuvo_playerNotes",
    JSON.stringify([note(1, "a")]),
    "[]",
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs")]),
  ],
};

test.each(Object.entries(cases))("merges %s", (_, [key, former, mine, theirs, merged, replacedTexts = []]) => {
  const texts: string[] = [];
  const entryDescription = entryDescriptions[key];
  const mergeIntoTheirs = ([one, other]: readonly unknown[]) =>
    mergeChange([one as never], other as never, theirs as never, entryDescription, (text) => texts.push(text));
  expect(mergeIntoTheirs([former, mine])).toEqual(merged);
  expect(texts).toEqual(replacedTexts);
  // The shortened form has the same effect.
  expect(mergeIntoTheirs(shortenUnchangedEntries([former, mine] as never, entryDescription))).toEqual(merged);
});

const storeNotes = (...texts: string[]) => JSON.stringify(texts.flatMap((text, id) => (text ? [note(id, text)] : [])));
const mergeNotes = (versions: string[], theirs: string, onReplacedText: (text: string) => void) =>
  mergeChange(versions.slice(0, -1), versions.at(-1), theirs, entryDescriptions.kuvo_playerNotes, onReplacedText);

test.each([
  ["", "first", "second"],
  ["a", "first", "second"],
])("knows its own earlier texts if the host has stored only some of them: %j, %j, %j", (...texts) => {
  const versions = texts.map((text) => storeNotes(text));
  for (const stored of versions) expect(mergeNotes(versions, stored, expect.unreachable)).toBe(versions.at(-1));
  const replacedTexts: string[] = [];
  const theirs = storeNotes("theirs");
  expect(mergeNotes(versions, theirs, (text) => replacedTexts.push(text))).toBe(theirs);
  expect(replacedTexts).toEqual(["second"]);
});

test("offers a replaced text although the user has changed another note since", () => {
  const replacedTexts: string[] = [];
  const versions = [storeNotes("a", "b"), storeNotes("mine", "b"), storeNotes("mine", "new")];
  const merged = mergeNotes(versions, storeNotes("theirs", "b"), (text) => replacedTexts.push(text));
  expect([merged, replacedTexts]).toEqual([storeNotes("theirs", "new"), ["mine"]]);
});

test("restores a list that the user has changed and changed back, although the host has stored it in between", () => {
  const list = [target(1, 10), target(2, 10)];
  for (const changedList of [list.toReversed(), [target(1, 20), target(2, 10)]]) {
    const versions = shortenUnchangedEntries([list, changedList, list], entryDescriptions.kuvo_targetsList);
    const merge = (theirs: string[]) =>
      mergeChange(versions.slice(0, 2), versions[2], theirs, entryDescriptions.kuvo_targetsList, expect.unreachable);
    expect(merge(changedList)).toEqual(list);
    expect(merge([...list, target(3, 10)])).toEqual([...list, target(3, 10)]);
  }
});

test("shortens a change of an encoded list to the changed scripts and the ids of the others", () => {
  const encode = (...scripts: object[]) => encodeUserScriptList(JSON.stringify(scripts));
  const [one, two, changedTwo, three] = ["a", "b", "c", "d"].map((source, i) => ({ name: `${i && 1}`, source }));
  const entryDescription = entryDescriptions.kuvo_userScriptsList;
  const [former, mine] = shortenUnchangedEntries([encode(one!, two!), encode(one!, changedTwo!)], entryDescription);
  expect([former, mine].map((value) => JSON.parse(decodeUserScriptList(String(value))))).toEqual([
    ["0", two],
    ["0", changedTwo],
  ]);
  const merged = mergeChange(
    [former],
    mine,
    encode(one!, two!, { ...three!, name: "3" }),
    entryDescription,
    () => undefined,
  );
  expect(JSON.parse(decodeUserScriptList(String(merged)))).toEqual([one, changedTwo, { ...three!, name: "3" }]);
});

test.each<[keyof typeof entryDescriptions, string]>([
  ["kuvo_targetsList", writeJson(TargetModel.toJson({ ...TargetModel.createEmptyRecord(), playerId: 7 }))],
  ["kuvo_stakeouts", writeJson(Stakeout.toJson({ ...Stakeout.createEmptyRecord(), id: "7" }))],
  ["kuvo_warFactions", writeJson(FactionModel.toJson({ ...FactionModel.createEmptyRecord(), ID: 7 }))],
  [
    "kuvo_chainWatcherPanicTargets",
    writeJson(PanicTargetModel.toJson({ ...PanicTargetModel.createEmptyRecord(), id: 7 })),
  ],
  ["kuvo_activeCrimesList", writeJson(QuickCrimeConverter.toJson(allCrimes[0]!))],
])("recognises an entry that both devices have changed: %s", (key, entry) => {
  const change = (fields: object) => [JSON.stringify({ ...JSON.parse(entry), ...fields })];
  const merged = mergeChange([[entry]], change({ mine: 1 }), change({ theirs: 1 }), entryDescriptions[key], () => 0);
  expect(merged).toEqual(change({ theirs: 1, mine: 1 }));
});
