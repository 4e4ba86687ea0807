import { expect, test } from "vitest";
import { decodeBase64Text } from "./base64.ts";

test("decodes long texts piece by piece, also with line breaks and characters that are split between pieces", () => {
  // Starts with one byte, so that pieces of even length split the characters of two bytes.
  const text = `x${"ü".repeat(100_000)}`;
  const base64 = Buffer.from(text).toString("base64");
  expect(decodeBase64Text(base64.replace(/.{76}/g, "$&\r\n"))).toBe(text);
  let position = 0;
  const receivedBytes = new Uint8Array(Buffer.byteLength(text));
  const decodedText = decodeBase64Text(base64, (bytes) => {
    receivedBytes.set(bytes, position);
    position += bytes.length;
    bytes.fill(65);
  });
  expect([position, Buffer.from(receivedBytes).toString()]).toEqual([receivedBytes.length, text]);
  expect(decodedText).toBe("A".repeat(position));
  for (const invalidText of ["%", "w7w=w7w", "w7zD"]) expect(() => decodeBase64Text(invalidText)).toThrow();
});
