import type { Feature } from "../../config/features.ts";
import { RetalsController } from "../../providers/retals/retals_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    RetalsController: RetalsController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    RetalsInfoDialog: object;
  }
}

/** Retaliation: players who recently attacked the user's faction and can be attacked for a bonus. */
export const retalsFeature = {
  pages: { RetalsInfoDialog: () => import("./retals_info_dialog.tsx") },
  lazyProviderFactories: { RetalsController: () => new RetalsController() },
} satisfies Feature;
