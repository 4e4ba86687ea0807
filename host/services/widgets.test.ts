import { expect, test } from "vitest";
import { testPlatform } from "../testing.ts";
import { placeWidget } from "./widgets.ts";

test("what widgets show and where they are placed outlives a restart", async () => {
  const first = await testPlatform();
  await placeWidget(first.context, "HomeWidgetZendraKuvo", true);
  await placeWidget(first.context, "HomeWidgetRankedWar", true);
  await placeWidget(first.context, "HomeWidgetRankedWar", false);
  await first.widgets.save("reloading", false);
  const { widgets, end } = await testPlatform({ folder: first.folder });
  expect(await widgets.placed()).toEqual(["HomeWidgetZendraKuvo"]);
  expect([await widgets.read("reloading"), await widgets.read("never")]).toEqual([false, undefined]);
  await end();
  await first.end();
});
