import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";

/**
 * Turns the icon library's exports into constants, so that each icon is bundled with the file that uses it. Otherwise
 * the first page would load all icons.
 */
const splitIcons: Plugin = {
  name: "split-icons",
  apply: "build",
  transform: {
    filter: { id: /@mdi\/js\/mdi\.js/ },
    handler: (code) => ({ code: code.replaceAll("export var", "export const"), map: null }),
  },
};

/**
 * Lists all scripts that load on demand in `index.html`, so that `preloadFiles` can fetch them early. Those of workers
 * are assets.
 */
const listLazyFiles: Plugin = {
  name: "list-lazy-files",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (_, { path, bundle = {} }) =>
      path !== "/index.html"
        ? []
        : Object.values(bundle)
            .filter((file) => (file.type === "chunk" ? !file.isEntry : file.fileName.endsWith(".js")))
            .map(({ fileName }) => ({ tag: "link", attrs: { rel: "ahead", href: `/${fileName}` }, injectTo: "body" })),
  },
};

/**
 * Passes every `import()` through `importOnceHostConnected`. For that, wraps Vite's function that loads a module and its
 * dependencies.
 */
const importOnlyWhileConnected: Plugin = {
  name: "import-only-while-connected",
  apply: "build",
  transform: {
    filter: { id: /vite\/preload-helper/ },
    handler(code) {
      const functionStart = "export const __vitePreload =";
      if (!code.includes(functionStart))
        this.error(`Vite's function for import() no longer begins with ${functionStart}`);
      const wrappedCode = [
        'import { importOnceHostConnected } from "/src/utils/load_app_files.ts";',
        code.replace(functionStart, "const loadModule ="),
        "export const __vitePreload = (...args) => importOnceHostConnected(() => loadModule(...args), String(args[0]));",
      ];
      return { code: wrappedCode.join("\n"), map: null };
    },
  },
};

/** Bundles the state library's own production build, which is smaller than its normal one after our minification. */
const useSmallMobxBuild: Plugin = {
  name: "use-small-mobx-build",
  apply: "build",
  config: () => ({ resolve: { alias: { mobx: "mobx/dist/mobx.esm.production.min.js" } } }),
};

export default defineConfig({
  plugins: [react(), splitIcons, listLazyFiles, importOnlyWhileConnected, useSmallMobxBuild],
  build: {
    target: "es2023",
    assetsInlineLimit: 0,
    // One small style sheet for everything: a separate one that fails to load would never be requested again.
    cssCodeSplit: false,
    // The code of the first page is in one file, which is larger than the default limit for warnings.
    chunkSizeWarningLimit: 1200,
    // Keeps the first script small: it lists only the dashboard's imports, which then load in parallel. `preloadFiles`
    // loads the other pages before the user opens them. Browsers that can't preload modules work without the polyfill.
    modulePreload: {
      polyfill: false,
      resolveDependencies: (fileName, importedFiles, { hostType }) =>
        hostType === "html" || fileName.includes("profile_page") ? importedFiles : [],
    },
    rolldownOptions: {
      input: ["index.html", "trust.html", "widgets.html"],
      optimization: { inlineConst: { mode: "all" } },
      // Removes a module that the style library imports but never uses.
      treeshake: { moduleSideEffects: [{ test: /hoist-non-react-statics/, sideEffects: false }] },
    },
  },
  test: {
    pool: "threads",
    // Some tests render whole pages, possibly on a busy machine.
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
