import { expect, test } from "vitest";
import { formatMemoryUse } from "./memory_use.ts";

const mega = 1_048_576;

test.each([
  [{ totalPss: 700 * mega }, { totalMem: 8192 * mega }, "700 MB / 8.0 GB"],
  [{ totalPss: 1536 * mega }, { totalMem: 8192 * mega }, "1.5 / 8.0 GB"],
  [{ totalPss: 300 * mega }, { total: 900 * mega }, "300 / 900 MB"],
  [{ dalvikPss: 10 * mega, nativePss: 20 * mega, otherPss: 30 * mega }, {}, "60 / ?"],
])("formats memory use: %j of %j", (app, device, used) => {
  expect(formatMemoryUse(app, device).used).toBe(used);
});

test("shows a letter for each kind of memory", () => {
  const app = { dalvikPss: 10 * mega, nativePss: 20 * mega, otherPss: 2048 * mega };
  expect(formatMemoryUse(app, {}).kinds).toEqual(["F:10 MB", "G:2.0 GB", "N:20 MB"]);
});
