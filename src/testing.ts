import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTestPlatform, type TestOptions, type TestPlatform } from "../host/testing.ts";
import type { RunningSandbox } from "../sandbox/main.ts";
import { type Feature, registerFeatures } from "./config/features.ts";
import { provide, registerAndInitInstance, type SharedInstances } from "./config/registry.ts";
import * as features from "./features.ts";

/** A partial object of type T, in which functions may also return partial objects. */
type DeepPartial<T> = T extends (...given: infer G) => infer A
  ? (...given: G) => PartialReturnValue<A>
  : T extends object
    ? { [K in keyof T]?: DeepPartial<T[K]> }
    : T;
type PartialReturnValue<T> =
  T extends Promise<infer A> ? Promise<PartialReturnValue<A>> : T extends object ? Partial<T> : T;

/** Replaces a provider or controller by a partial object for a test. */
export function registerMock<N extends keyof SharedInstances>(
  name: N,
  partialObject: DeepPartial<SharedInstances[N]>,
): SharedInstances[N] {
  return registerAndInitInstance(name, partialObject as SharedInstances[N]);
}

interface TestAppOptions extends TestOptions {
  /** Whether the local game runs and responds. */
  withLocalGame?: boolean;
}

export interface TestApp extends TestPlatform {
  /** The local game, if the test was started with `withLocalGame`. */
  game: RunningSandbox;
}

/**
 * Creates the whole app without its views, on a separate test host. Providers and controllers are created when first
 * looked up; `registerMock` replaces one of them. With `withLocalGame`, the local game runs and responds.
 */
export async function createTestApp({ withLocalGame = false, ...options }: TestAppOptions = {}): Promise<TestApp> {
  const gameFolder = withLocalGame ? mkdtempSync(join(tmpdir(), "kuvo-game-")) : "";
  const localGame = withLocalGame
    ? await (await import("../sandbox/main.ts")).startSandbox({ stateFolder: gameFolder })
    : undefined;
  const platform = await createTestPlatform({ localGameServer: localGame, ...options });
  registerFeatures(Object.values(features));
  for (const { controllerFactories = {} } of Object.values<Feature>(features)) {
    for (const [name, createController] of Object.entries(controllerFactories)) {
      provide(name as keyof SharedInstances, () => {
        const controller = createController() as { onInit?(): void };
        controller.onInit?.();
        return controller as never;
      });
    }
  }
  const { end: endPlatform } = platform;
  return Object.assign(platform, {
    game: localGame as RunningSandbox,
    async end() {
      await endPlatform();
      await localGame?.close();
      if (gameFolder) rmSync(gameFolder, { recursive: true, force: true });
    },
  });
}
