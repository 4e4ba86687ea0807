import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["e2e/**/*.test.ts"],
    globalSetup: ["e2e/browser.ts"],
    pool: "threads",
    isolate: false,
    maxWorkers: 4,
    // Several browsers share the machine: one may once miss its time. What fails twice is broken.
    retry: 1,
    testTimeout: 30_000,
    hookTimeout: 60_000,
  },
});
