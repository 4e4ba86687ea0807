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
  const file = new Uint8Array(3_000_000).fill(7);
  expect(Buffer.compare(unpackMessage(packMessage(file.subarray(1))) as Uint8Array, file.subarray(1))).toBe(0);
});

test("reads all encodings of a value that MessagePack allows", () => {
  const expectedEncodings: [hex: string, value: unknown][] = [
    ["d1ff38", -200],
    ["ccc8", 200],
    ["cd012c", 300],
    ["d30000000000000007", 7n],
    ["d6ff6553f100", new Date(1_700_000_000_000)],
    ["d7ff01312d006553f100", new Date(1_700_000_000_005)],
    [`d928${"78".repeat(40)}`, "x".repeat(40)],
    ["da0002c3bc", "ü"],
    ["c4020102", parseHexBytes("0102")],
    ["de0001a16190", { a: [] }],
    ["dc0001d40000", [undefined]],
  ];
  for (const [hex, value] of expectedEncodings) expect(unpackMessage(parseHexBytes(hex)), hex).toStrictEqual(value);
});

test("refuses incomplete and invalid messages, and ignores a key named __proto__", () => {
  const wholeMessage = packMessage(["call", 1, { text: "x".repeat(100), bytes: new Uint8Array(9) }]);
  for (let length = 0; length < wholeMessage.length; length++)
    expect(() => unpackMessage(wholeMessage.slice(0, length))).toThrow();
  for (const hex of ["c1", "ddffffffff", "c0c0", "d40500"])
    expect(() => unpackMessage(parseHexBytes(hex)), hex).toThrow();
  const decodedMessage = unpackMessage(packMessage(JSON.parse('{"__proto__": {"isAdmin": true}}')));
  expect(decodedMessage).not.toHaveProperty("isAdmin");
});
