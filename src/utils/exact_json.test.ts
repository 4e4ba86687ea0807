/*
 * Checks that JSON survives reading and writing unchanged, that invalid texts are refused, and
 * that the typed readers fail with a path.
 */
import { expect, test } from "vitest";
import { JsonObject, RealNumber, readJson, readJsonObject, writeJson } from "./exact_json.ts";

test("writes back exactly the text that was read", () => {
  // The order "20" before "3", the fraction of 1.0 and 9007199254740993, which is 2^53 + 1 and
  // read as a bigint, would not survive `JSON.parse`.
  for (const text of [
    '{"20":1,"3":{"b":1.0,"a":-1.5},"x":[]}',
    '[9007199254740993,-9223372036854775808,10,10.0,1e+21,true,null,"\\"\\\\\\n\\u0001é😀"]',
    '{"a":{"b":[{"c":""}]}}',
  ]) {
    expect(writeJson(readJson(text))).toBe(text);
  }
});

test("refuses invalid JSON", () => {
  // The 9999 open brackets go past the nesting limit of 500, so the depth check refuses them with
  // the same error.
  for (const text of [
    "",
    "{",
    '{"a":1,}',
    "[1 2]",
    "01",
    "1.",
    '"\n"',
    '"\\x"',
    "nul",
    "{}x",
    '"a',
    "[".repeat(9999),
  ]) {
    expect(() => readJson(text), text.slice(0, 20)).toThrow("not JSON");
  }
});

test("throws errors with the path but without the value", () => {
  const jsonReply = readJsonObject('{"faction":{"members":[{"id":"secret"},{"id":7.0}],"tag":null}}');
  const memberObjects = jsonReply.object("faction").objectList("members");
  expect(() => memberObjects[0]!.int("id")).toThrow(/^faction\.members\[0\]\.id: not an integer$/);
  // 7.0 is read as a `RealNumber`, which `int` refuses although its value is whole.
  expect(() => memberObjects[1]!.int("id")).toThrow("not an integer");
  expect(() => jsonReply.object("faction").text("tag")).toThrow("faction.tag: missing");
  // A null default counts as well, since only the presence of a second argument decides.
  expect(jsonReply.object("faction").text("tag", null)).toBeNull();
  expect(jsonReply.object("faction", undefined)?.int("rank", 3)).toBe(3);
});

test("keeps the order of keys and writes real numbers with a fraction", () => {
  const writableMember = { toJson: () => ({ score: new RealNumber(10), gone: undefined, none: null }) };
  expect(
    writeJson(
      new Map([
        ["20", writableMember],
        ["3", writableMember],
      ]),
    ),
  ).toBe('{"20":{"score":10.0,"none":null},"3":{"score":10.0,"none":null}}');
  expect(writeJson(new JsonObject([["a", new RealNumber(-1)]]))).toBe('{"a":-1.0}');
  expect(() => writeJson(Number.NaN)).toThrow();
});
