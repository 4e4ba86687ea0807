import { defineConfig } from "vitest/config";
import { patience } from "./e2e/patience.ts";

export default defineConfig({
  test: {
    include: ["e2e/**/*.test.ts"],
    globalSetup: ["e2e/browser.ts"],
    setupFiles: ["vitest.patience.ts"],
    provide: { patience },
    pool: "threads",
    isolate: false,
    maxWorkers: 4,
    // Several browsers share the machine: one may once miss its time. What fails twice is broken.
    retry: 1,
    // Whole days are played in some: each step has its own limit, which says what it waited for.
    testTimeout: 10 * patience,
    hookTimeout: 5 * patience,
    expect: { poll: { timeout: patience } },
  },
});
