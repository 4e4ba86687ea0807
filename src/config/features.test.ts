import { afterEach, expect, test } from "vitest";
import { addFeatures, type Feature, startControllers, tellFeatures } from "./features.ts";
import { hasPage } from "./pages.ts";
import { clearRegistry, find } from "./registry.ts";

afterEach(() => {
  addFeatures([]);
  clearRegistry();
});

const started: string[] = [];
const controller = (name: string) => () => ({ onInit: () => started.push(name) }) as never;

test("controllers start in the app's order, whatever feature brings them; providers wait until they are asked for", () => {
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

test("a feature that fails at a moment doesn't keep it from the others", async () => {
  const heard: unknown[] = [];
  const broken: Feature = {
    configured() {
      throw new Error("broken");
    },
  };
  addFeatures([broken, { configured: (values) => void heard.push(values) }]);
  await tellFeatures("configured", { a: "1" });
  expect(heard).toEqual([{ a: "1" }]);
});
