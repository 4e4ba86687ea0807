import react from "@vitejs/plugin-react";
import { defineConfig } from "vitest/config";

export default defineConfig({
  plugins: [react()],
  build: {
    target: "es2023",
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 900,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            {
              name: "vendor",
              test: /node_modules\/(react|react-dom|scheduler|mobx|mobx-react-lite|@mui\/(?!x-)[\w-]+|@emotion|stylis)\//,
              priority: 3,
            },
            { name: "core", test: /src\/(platform|utils|config|providers|models)\//, minShareCount: 2, priority: 2 },
            { name: "ui", test: /src\/widgets\//, minShareCount: 2, priority: 1 },
          ],
        },
      },
    },
  },
  test: {
    pool: "threads",
    isolate: false,
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["src/**/*.test.ts", "host/**/*.test.ts", "sandbox/**/*.test.ts"],
          environment: "node",
        },
      },
      { extends: true, test: { name: "view", include: ["src/**/*.test.tsx"], environment: "happy-dom" } },
    ],
  },
});
