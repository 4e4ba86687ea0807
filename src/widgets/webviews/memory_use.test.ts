import { expect, test } from "vitest";
import { getAppMemoryTotalAndKindTexts } from "./memory_use.ts";

const bytesPerMegabyte = 1_048_576;

test.each([
  [{ totalPss: 700 * bytesPerMegabyte }, { totalMem: 8192 * bytesPerMegabyte }, "700 MB / 8.0 GB"],
  [{ totalPss: 1536 * bytesPerMegabyte }, { totalMem: 8192 * bytesPerMegabyte }, "1.5 / 8.0 GB"],
  [{ totalPss: 300 * bytesPerMegabyte }, { total: 900 * bytesPerMegabyte }, "300 / 900 MB"],
  [
    { dalvikPss: 10 * bytesPerMegabyte, nativePss: 20 * bytesPerMegabyte, otherPss: 30 * bytesPerMegabyte },
    {},
    "60 / ?",
  ],
])("formats memory use: %j of %j", (app, device, used) => {
  expect(getAppMemoryTotalAndKindTexts(app, device).used).toBe(used);
});

test("shows a letter for each kind of memory", () => {
  const app = { dalvikPss: 10 * bytesPerMegabyte, nativePss: 20 * bytesPerMegabyte, otherPss: 2048 * bytesPerMegabyte };
  expect(getAppMemoryTotalAndKindTexts(app, {}).kinds).toEqual(["F:10 MB", "G:2.0 GB", "N:20 MB"]);
});
