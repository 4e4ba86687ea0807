/*
 * Declares the drawer's dialogs and shared objects to the type system, and supplies the loaders
 * and factories for them. Names must agree between the augmentations and drawerFeature, so a new
 * dialog needs an entry in both.
 */
import type { Feature } from "../../config/features.ts";
import { DrawerPageState } from "../../providers/drawer_page_state.ts";
import { StatsController } from "../../zendra-kuvo-native/stats/stats_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    DrawerPageState: DrawerPageState;
    /** Measures how long the user uses the app. */
    StatsController: StatsController;
  }
}

declare module "../../config/pages.ts" {
  // The type of each entry describes the props that the dialog's component takes.
  interface Pages {
    AnnouncementDialog: { text: string };
    /** Lists what is new in this version, without earlier ones. */
    LatestChangesDialog: object;
    UpdateDialog: { details: string };
  }
}

export const drawerFeature = {
  pages: {
    AnnouncementDialog: () => import("./announcement_dialog.tsx"),
    LatestChangesDialog: () => import("./changelog_dialog.tsx"),
    UpdateDialog: () => import("./update_dialog.tsx"),
  },
  lazyProviderFactories: {
    // Wrapped in a function, so loading this module doesn't construct anything yet.
    DrawerPageState: () => new DrawerPageState(),
    StatsController: () => new StatsController(),
  },
} satisfies Feature;
