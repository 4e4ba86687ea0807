import { expect, test } from "vitest";
import { QuickItem } from "../models/items/quick_item.ts";
import { createCustomShortcut, Shortcut } from "../models/shortcuts/shortcut.ts";
import { quickItemListConfigs } from "../providers/quick_items/quick_item_lists.ts";
import { writeJson } from "../utils/exact_json.ts";
import { decodeUserScriptList, encodeUserScriptList } from "./encoded_scripts.ts";
import { mergeChange, omitUnchangedEntries } from "./merge_change.ts";

type Values = [former: unknown, mine: unknown, theirs: unknown, merged: unknown, replacedTexts?: string[]];

const note = (playerId: number, text: string) => ({ playerId, note: text });
const target = (id: number, life: number, name = `P${id}`) => JSON.stringify({ player_id: id, name, life });
const createCustomShortcutText = (name: string) =>
  writeJson(Shortcut.toJson(createCustomShortcut({ name, url: `/${name}`, iconUrl: "", color: 0, iconColor: null })));
const createLoadoutText = (number: number) => writeJson(QuickItem.toJson(quickItemListConfigs.own.extras[number - 1]!));

const cases: Record<string, Values> = {
  "a value that only this device has changed": [1, 2, 1, 2],
  "a value that both have changed": [1, 2, 3, 3],
  "a setting that the other device has removed": ["a", "b", undefined, undefined],
  "added and removed entries of a list": [
    ["a", "b"],
    ["a", "b", "mine"],
    ["b", "theirs"],
    ["b", "theirs", "mine"],
  ],
  "entries that only this device has moved": [
    ["a", "b", "c"],
    ["c", "a", "b"],
    ["a", "b", "c", "theirs"],
    ["c", "a", "b", "theirs"],
  ],
  "entries that both have moved": [
    ["a", "b", "c"],
    ["c", "a", "b"],
    ["b", "a", "c"],
    ["b", "a", "c"],
  ],
  "different fields of the same player": [
    [target(1, 10), target(2, 10)],
    [target(1, 20), target(2, 10)],
    [target(2, 30), target(1, 10, "New name"), target(3, 10)],
    [target(2, 30), target(1, 20, "New name"), target(3, 10)],
  ],
  "shortcuts that the user has created on both devices": [
    [createCustomShortcutText("a")],
    [createCustomShortcutText("a"), createCustomShortcutText("mine")],
    [createCustomShortcutText("a"), createCustomShortcutText("theirs")],
    [createCustomShortcutText("a"), createCustomShortcutText("theirs"), createCustomShortcutText("mine")],
  ],
  "loadouts added to the quick items on both devices": [
    [],
    [createLoadoutText(1)],
    [createLoadoutText(2)],
    [createLoadoutText(2), createLoadoutText(1)],
  ],
  "a removed player whom the other device has refreshed": [[target(1, 10)], [], [target(1, 20)], []],
  "lists that only make sense as a whole": [
    ["1", "1"],
    ["1", "0"],
    ["0", "0"],
    ["0", "0"],
  ],
  "a removed profile that the other device has refreshed": [target(1, 10), "", target(1, 20), ""],
  "a removed profile that the other device has replaced": [target(1, 10), "", target(2, 20), target(2, 20)],
  "notes on different players": [
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "a"), note(2, "mine")]),
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs"), note(2, "mine")]),
  ],
  "a note that both have changed": [
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "mine")]),
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs")]),
    ["mine"],
  ],
  "a changed note that the other device has deleted": [
    JSON.stringify([note(1, "a")]),
    JSON.stringify([note(1, "mine")]),
    "[]",
    "[]",
    ["mine"],
  ],
  "a deleted note that the other device has changed": [
    JSON.stringify([note(1, "a")]),
    "[]",
    JSON.stringify([note(1, "theirs")]),
    JSON.stringify([note(1, "theirs")]),
  ],
};

test.each(Object.entries(cases))("merges %s", (_, [former, mine, theirs, merged, replacedTexts = []]) => {
  const texts: string[] = [];
  const mergeIntoTheirs = ([one, other]: readonly unknown[]) =>
    mergeChange([one as never], other as never, theirs as never, (text) => texts.push(text));
  expect(mergeIntoTheirs([former, mine])).toEqual(merged);
  expect(texts).toEqual(replacedTexts);
  // The shortened form has the same effect.
  expect(mergeIntoTheirs(omitUnchangedEntries([former, mine] as never))).toEqual(merged);
});

test.each([
  ["", "first", "second"],
  ["a", "first", "second"],
])("knows its own earlier texts if the host has stored only some of them: %j, %j, %j", (...texts) => {
  const versions = texts.map((text) => JSON.stringify(text ? [note(1, text)] : []));
  for (const stored of versions)
    expect(mergeChange(versions.slice(0, -1), versions.at(-1), stored, expect.unreachable)).toBe(versions.at(-1));
  const replacedTexts: string[] = [];
  const theirs = JSON.stringify([note(1, "theirs")]);
  expect(mergeChange(versions.slice(0, -1), versions.at(-1), theirs, (text) => replacedTexts.push(text))).toBe(theirs);
  expect(replacedTexts).toEqual(["second"]);
});

test("shortens a change of an encoded list to the changed scripts", () => {
  const encode = (...scripts: object[]) => encodeUserScriptList(JSON.stringify(scripts));
  const [one, two, changedTwo, three] = ["a", "b", "c", "d"].map((source, i) => ({ name: `${i && 1}`, source }));
  const [former, mine] = omitUnchangedEntries([encode(one!, two!), encode(one!, changedTwo!)]);
  expect([former, mine].map((value) => JSON.parse(decodeUserScriptList(String(value))))).toEqual([[two], [changedTwo]]);
  const merged = mergeChange([former], mine, encode(one!, two!, { ...three!, name: "3" }), () => undefined);
  expect(JSON.parse(decodeUserScriptList(String(merged)))).toEqual([one, changedTwo, { ...three!, name: "3" }]);
});
