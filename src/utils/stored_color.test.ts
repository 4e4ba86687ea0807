import { expect, test } from "vitest";
import { getColorFromJson, toCssColor } from "./stored_color.ts";

test.each([
  [0xff607d8b, 0xff607d8b],
  [-10453621, 0xff607d8b],
  ["Color(0xff607d8b)", 0xff607d8b],
  ["Color(ff607d8b)", 0xff607d8b],
  ["607D8B", 0xff607d8b],
  ["#607d8b", 0xff607d8b],
  ["Color(0x80607d8b)", 0x80607d8b],
  ["orange", 0xff000000],
  ["Color(blue)", 0xff000000],
  ["#607d8", 0xff000000],
  [null, 0xff000000],
])("reads the stored colour %j", (stored, argb) => expect(getColorFromJson(stored)).toBe(argb));

test("formats a colour with transparency for CSS", () =>
  expect(toCssColor(0x80607d8b)).toBe("rgb(96 125 139 / 0.502)"));
