import { defineConfig } from "vitest/config";
import { isSlowMachine, maxWaitMs } from "./e2e/timeouts.ts";

export default defineConfig({
  test: {
    include: ["e2e/**/*.test.ts"],
    globalSetup: ["e2e/browser.ts"],
    setupFiles: ["vitest.patience.ts"],
    provide: { patience: maxWaitMs },
    pool: "threads",
    isolate: false,
    maxWorkers: 4,
    // Several browsers share the machine: one may once miss its time. What fails twice is broken.
    retry: isSlowMachine ? 1 : 0,
    // Whole days are played in some: each step has its own limit, which says what it waited for.
    testTimeout: 600_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: maxWaitMs } },
  },
});
