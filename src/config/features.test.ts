import { afterEach, expect, test } from "vitest";
import { addFeatures, type Feature, notifyFeatures, startControllers } from "./features.ts";
import { hasPage } from "./pages.ts";
import { clearRegistry, find } from "./registry.ts";

afterEach(() => {
  addFeatures([]);
  clearRegistry();
});

const started: string[] = [];
const controller = (name: string) => () => ({ onInit: () => started.push(name) }) as never;

test("starts controllers in a fixed order, and creates providers only when they are needed", () => {
  started.length = 0;
  addFeatures([
    { controllers: { ChainStatusController: controller("chain"), SpiesController: controller("spies") } },
    { controllers: { UserController: controller("user") }, pages: { ForeignStockPage: async () => null as never } },
    { providers: { FirestoreHelper: () => ({ is: "here" }) as never } },
  ]);
  expect(hasPage("ForeignStockPage")).toBe(true);
  expect(started).toEqual([]);
  startControllers();
  expect(started).toEqual(["user", "spies", "chain"]);
  expect(find("FirestoreHelper")).toEqual({ is: "here" });
});

test("calls the hook of every feature, even if an earlier one fails", async () => {
  const heard: unknown[] = [];
  const broken: Feature = {
    onConfigured() {
      throw new Error("broken");
    },
  };
  addFeatures([broken, { onConfigured: (values) => void heard.push(values) }]);
  await notifyFeatures("onConfigured", { a: "1" });
  expect(heard).toEqual([{ a: "1" }]);
});
