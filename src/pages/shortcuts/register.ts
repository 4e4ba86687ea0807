import type { Feature } from "../../config/features.ts";
import { ShortcutsProvider } from "../../providers/shortcuts_provider.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    ShortcutsProvider: ShortcutsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    ShortcutsPage: object;
  }
}

/** Shortcuts: the user's links to pages of the game, shown on the dashboard. */
export const shortcutsFeature = {
  pages: { ShortcutsPage: () => import("./shortcuts_page.tsx") },
  controllerFactories: { ShortcutsProvider: () => new ShortcutsProvider() },
} satisfies Feature;
