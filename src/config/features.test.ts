/*
 * Registers small made-up features and checks when their controllers, providers and pages come to
 * life, and that one failing hook doesn't stop the others. Registration fills module-level state,
 * so each test has to leave it empty.
 */
import { afterEach, expect, test } from "vitest";
import { type Feature, registerFeatures, runHookInAllFeatures, startControllers } from "./features.ts";
import { findPageLoader } from "./pages.ts";
import { clearRegistry, find } from "./registry.ts";

afterEach(() => {
  registerFeatures([]);
  clearRegistry();
});

const startedNames: string[] = [];
/**
 * Records the name in `onInit`, so the list shows the order of starting rather than of
 * registration.
 */
const createController = (name: string) => () => ({ onInit: () => startedNames.push(name) }) as never;

test("starts controllers in a fixed order, and creates providers only when they are needed", () => {
  startedNames.length = 0;
  registerFeatures([
    {
      controllerFactories: {
        ChainStatusController: createController("chain"),
        SpiesController: createController("spies"),
      },
    },
    {
      controllerFactories: { UserController: createController("user") },
      pages: { ForeignStockPage: async () => null as never },
    },
    { lazyProviderFactories: { FirestoreHelper: () => ({ is: "here" }) as never } },
  ]);
  expect(findPageLoader("ForeignStockPage")).toBeDefined();
  expect(startedNames).toEqual([]);
  startControllers();
  // Registered as chain, spies, user, but sorted by their positions 13, 2 and 0 in
  // `firstControllersToStart`.
  expect(startedNames).toEqual(["user", "spies", "chain"]);
  expect(find("FirestoreHelper")).toEqual({ is: "here" });
});

test("calls the hook of every feature, even if an earlier one fails", async () => {
  const receivedValues: unknown[] = [];
  // Throws before returning a promise, which the `try` inside `runHook` must catch as well.
  const failingFeature: Feature = {
    onRemoteConfigLoaded() {
      throw new Error("broken");
    },
  };
  registerFeatures([failingFeature, { onRemoteConfigLoaded: (values) => void receivedValues.push(values) }]);
  await runHookInAllFeatures("onRemoteConfigLoaded", { a: "1" });
  expect(receivedValues).toEqual([{ a: "1" }]);
});
