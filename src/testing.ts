import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestOptions, type TestPlatform, testPlatform } from "../host/testing.ts";
import type { SandboxInfo } from "../sandbox/main.ts";
import { addFeatures } from "./config/features.ts";
import { type Known, provide, register } from "./config/registry.ts";
import * as features from "./features.ts";

/** As much of it as a test needs; what is there has the names and types of the real one. */
type Some<T> = T extends (...given: infer G) => infer A
  ? (...given: G) => Answer<A>
  : T extends object
    ? { [K in keyof T]?: Some<T[K]> }
    : T;
type Answer<T> = T extends Promise<infer A> ? Promise<Answer<A>> : T extends object ? Partial<T> : T;

/** Puts this in the place of a provider or controller. */
export function standIn<N extends keyof Known>(name: N, instead: Some<Known[N]>): Known[N] {
  return register(name, instead as Known[N]);
}

export interface TestApp extends TestPlatform {
  /** The small game, when the test asked for it. */
  game: SandboxInfo;
}

/**
 * The whole app without its views, on a device of its own. Every provider and controller is there and made when it is
 * first looked for; `standIn` replaces one. With `plays` the small game answers.
 */
export async function testApp({ plays = false, ...options }: TestOptions & { plays?: boolean } = {}): Promise<TestApp> {
  const world = plays ? mkdtempSync(join(tmpdir(), "kuvo-game-")) : "";
  const game = plays ? await (await import("../sandbox/main.ts")).startSandbox({ stateFolder: world }) : undefined;
  const platform = await testPlatform({ game, ...options });
  addFeatures(Object.values(features));
  for (const { controllers = {} } of Object.values(features)) {
    for (const [name, make] of Object.entries(controllers)) {
      provide(name as keyof Known, () => {
        const controller = make() as { onInit?(): void };
        controller.onInit?.();
        return controller as never;
      });
    }
  }
  const { end } = platform;
  return Object.assign(platform, {
    game: game as SandboxInfo,
    async end() {
      await end();
      await game?.close();
      if (world) rmSync(world, { recursive: true, force: true });
    },
  });
}
