import { afterEach, expect, test } from "vitest";
import { addFeatures, type Feature, notifyFeatures, startControllers } from "./features.ts";
import { hasPage } from "./pages.ts";
import { clearRegistry, find } from "./registry.ts";

afterEach(() => {
  addFeatures([]);
  clearRegistry();
});

const startedNames: string[] = [];
const createController = (name: string) => () => ({ onInit: () => startedNames.push(name) }) as never;

test("starts controllers in a fixed order, and creates providers only when they are needed", () => {
  startedNames.length = 0;
  addFeatures([
    { controllers: { ChainStatusController: createController("chain"), SpiesController: createController("spies") } },
    {
      controllers: { UserController: createController("user") },
      pages: { ForeignStockPage: async () => null as never },
    },
    { providers: { FirestoreHelper: () => ({ is: "here" }) as never } },
  ]);
  expect(hasPage("ForeignStockPage")).toBe(true);
  expect(startedNames).toEqual([]);
  startControllers();
  expect(startedNames).toEqual(["user", "spies", "chain"]);
  expect(find("FirestoreHelper")).toEqual({ is: "here" });
});

test("calls the hook of every feature, even if an earlier one fails", async () => {
  const receivedValues: unknown[] = [];
  const failingFeature: Feature = {
    onConfigured() {
      throw new Error("broken");
    },
  };
  addFeatures([failingFeature, { onConfigured: (values) => void receivedValues.push(values) }]);
  await notifyFeatures("onConfigured", { a: "1" });
  expect(receivedValues).toEqual([{ a: "1" }]);
});
