import { expect, test } from "vitest";
import { parseTypedDecimal, parseTypedInteger, readTypedNumber } from "./typed_numbers.ts";

test.each([
  [" $1,250,000 ", 1_250_000, 1_250_000],
  ["1 250 000", 1_250_000, 1_250_000],
  ["1\u202f250\u00a0000", 1_250_000, 1_250_000],
  ["$1,234", 1234, 1234],
  ["5 %", 5, 5],
  ["1,234.5", null, 1234.5],
  ["1.5", null, 1.5],
  ["1,5", null, 1.5],
  ["-5", -5, -5],
  ["1e3", null, null],
  ["1.5k", null, null],
  ["", null, null],
])("reads %j as the whole number %s and the decimal number %s", (text, integer, decimal) => {
  expect([parseTypedInteger(text), parseTypedDecimal(text)]).toEqual([integer, decimal]);
});

test.each([
  [" ", null, "Cannot be empty!"],
  ["x", null, "Invalid value!"],
  ["-50", null, "Invalid value!"],
  ["-0", null, "Invalid value!"],
  ["9", null, "Min is 10!"],
  ["1,001", null, "Max is 1000!"],
  ["1,000", 1000, ""],
])("reads a number from 10 to 1000 typed as %j: %s %s", (text, value, error) => {
  expect(readTypedNumber(text, { min: 10, max: 1000 })).toEqual({ value, error });
});
