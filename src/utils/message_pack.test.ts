/*
 * Sends values through `packMessage` and `unpackMessage` and compares the results, then feeds the
 * reader damaged input.
 */
import { expect, test } from "vitest";
import { packMessage, unpackMessage } from "./message_pack.ts";

const parseHexBytes = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));

test("unpacks every packed value with its type, whatever its size", () => {
  const allTypesValue = {
    numbers: [0, -1, 127, 128, -32, -33, 2 ** 31, -(2 ** 31), 2 ** 32, 2 ** 53, 0.1, Number.NaN, -Infinity],
    bigints: [0n, -(2n ** 63n), 2n ** 63n - 1n],
    // Texts with lengths around the limit for short strings, and one larger than the initial buffer.
    texts: ["", "ü", "x".repeat(31), "x".repeat(32), "é".repeat(31), "\ufeff😀".repeat(20), "long ".repeat(50_000)],
    dates: [0, -5, 1_700_000_000_123, 253_402_300_799_999].map((ms) => new Date(ms)),
    others: [null, undefined, true, false, [], {}],
    "ein längerer Schlüssel als die meisten": { nested: [[{}]] },
  };
  expect(unpackMessage(packMessage(allTypesValue))).toStrictEqual(allTypesValue);
  // Outgrows the largest buffer that is kept between messages. `subarray(1)` starts at byte offset
  // 1, so ignoring a view's offset would show.
  const file = new Uint8Array(3_000_000).fill(7);
  expect(Buffer.compare(unpackMessage(packMessage(file.subarray(1))) as Uint8Array, file.subarray(1))).toBe(0);
});

test("refuses incomplete and invalid messages, and ignores a key named __proto__", () => {
  const wholeMessage = packMessage(["call", 1, { text: "x".repeat(100), bytes: new Uint8Array(9) }]);
  // Tries every cut, also inside the long string and the bytes, where the reader notices the
  // missing part only at the end.
  for (let length = 0; length < wholeMessage.length; length++)
    expect(() => unpackMessage(wholeMessage.slice(0, length))).toThrow();
  // An unknown type, an array that announces 4,294,967,295 elements but has none, and a second
  // value behind the first.
  for (const hex of ["c1", "ddffffffff", "c0c0"]) expect(() => unpackMessage(parseHexBytes(hex)), hex).toThrow();
  // `JSON.parse` creates an ordinary own key here; an object literal would set the prototype
  // instead.
  const decodedMessage = unpackMessage(packMessage(JSON.parse('{"__proto__": {"isAdmin": true}}')));
  expect(decodedMessage).not.toHaveProperty("isAdmin");
});
