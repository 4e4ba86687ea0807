import { defineConfig } from "vitest/config";
import { isNpmTestRun, maxWaitMs } from "./e2e/timeouts.ts";

export default defineConfig({
  test: {
    include: ["e2e/**/*.test.ts"],
    globalSetup: ["e2e/browser.ts"],
    setupFiles: ["vitest.patience.ts"],
    provide: { patience: maxWaitMs },
    pool: "threads",
    isolate: false,
    maxWorkers: 4,
    // Several browsers share the machine, so a test may time out once. A test that fails twice is broken.
    retry: isNpmTestRun ? 1 : 0,
    // Some tests play whole days of the game. Their steps have shorter limits of their own.
    testTimeout: 600_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: maxWaitMs } },
  },
});
