import { expect, test } from "vitest";
import { bcrypt, isBcryptOf } from "./bcrypt.ts";

test.each([
  ["", "$2b$04$......................w74bL5gU7LSJClZClCa.Pkz14aTv/XO"],
  ["maraé & more", "$2b$05$CCCCCCCCCCCCCCCCCCCCC.nsZ4RHN0ulD/Q3JFi9t6Oi7HzP9vSni"],
  ["0123456789abcdef".repeat(6), "$2b$04$abcdefghijklmnopqrstuuWTSHkTgWdsWag7rtSY2APXG6jxP2cuq"],
  ["d2f1c0ffee00d2f1c0ffee00d2f1c0ff", "$2b$10$N9qo8uLOickgx2ZMRZoMye35V3bOf9Eg9FY3NEyTBhnWTuMDKVnE6"],
])("%j is hashed as other programs do it", async (text, hashed) => {
  expect(await isBcryptOf(hashed, text)).toBe(true);
  expect(await isBcryptOf(hashed, `x${text}`)).toBe(false);
});

test("each salt gives another hash of the same text", async () => {
  const [one, other] = await Promise.all([1, 2].map((n) => bcrypt("text", new Uint8Array(16).fill(n), 4)));
  expect(one).not.toBe(other);
  expect(await isBcryptOf(other!, "text")).toBe(true);
});
