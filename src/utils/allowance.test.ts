import { expect, test, vi } from "vitest";
import { Allowance } from "./allowance.ts";

test("a page may do something some times in a row, then once in a while, and all of it again after a rest", () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(50);
  const allowance = new Allowance(3, 1000);
  const take = () => Array.from({ length: 4 }, () => allowance.take());
  expect(take()).toEqual([true, true, true, false]);
  now.mockReturnValue(1050);
  expect(take()).toEqual([true, false, false, false]);
  now.mockReturnValue(9000);
  expect(take()).toEqual([true, true, true, false]);
  now.mockRestore();
});
