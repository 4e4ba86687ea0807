import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";

/** All icons are one module. As constants they go to the files that draw them, and the first page loads only its own. */
const iconsWhereDrawn: Plugin = {
  name: "icons-where-drawn",
  apply: "build",
  transform: {
    filter: { id: /@mdi\/js\/mdi\.js/ },
    handler: (code) => ({ code: code.replaceAll("export var", "export const"), map: null }),
  },
};

/** Tells the page which files it will need some day; `preloadFiles` asks for them. */
const filesAhead: Plugin = {
  name: "files-ahead",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (_, { path, bundle = {} }) =>
      path !== "/index.html"
        ? []
        : Object.values(bundle)
            .filter((file) => file.type === "chunk" && !file.isEntry)
            .map(({ fileName }) => ({ tag: "link", attrs: { rel: "ahead", href: `/${fileName}` }, injectTo: "body" })),
  },
};

export default defineConfig({
  plugins: [react(), iconsWhereDrawn, filesAhead],
  build: {
    target: "es2023",
    assetsInlineLimit: 0,
    // Small enough to come at once: a style sheet that fails later would never be asked for again.
    cssCodeSplit: false,
    // The first page's own code lies in one file. What others share is split by who needs it, so that it loads no more.
    chunkSizeWarningLimit: 1200,
    rolldownOptions: {
      input: ["index.html", "trust.html", "widgets.html"],
      optimization: { inlineConst: { mode: "all" } },
      // Nobody uses what the style library needs it for, but an old module counts as needed by itself.
      treeshake: { moduleSideEffects: [{ test: /hoist-non-react-statics/, sideEffects: false }] },
    },
  },
  test: {
    pool: "threads",
    isolate: false,
    // Whole pages are drawn in some tests, on machines that are busy with others.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    setupFiles: ["vitest.patience.ts"],
    provide: { patience: 10_000 },
    expect: { poll: { timeout: 10_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["src/**/*.test.ts", "host/**/*.test.ts", "sandbox/**/*.test.ts"],
          environment: "node",
        },
      },
      {
        extends: true,
        test: {
          name: "view",
          include: ["src/**/*.test.tsx"],
          environment: "happy-dom",
          setupFiles: ["vitest.views.ts"],
        },
      },
    ],
  },
});
