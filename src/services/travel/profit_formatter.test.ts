import { expect, test } from "vitest";
import { formatProfit } from "./profit_formatter.ts";

test.each([
  [0, "0.0"],
  [998, "998.0"],
  [999, "1K"],
  [1500, "1.5K"],
  [-1500, "-1.5K"],
  [99_999, "100K"],
  [999_800, "1M"],
  [2_500_000, "2.5M"],
  [999_990_000, "1B"],
  [1_250_000_000, "1.3B"],
])("formats %d as %s", (value, text) => {
  expect(formatProfit(value)).toBe(text);
});
