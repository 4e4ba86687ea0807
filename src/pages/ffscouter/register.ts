import type { Feature } from "../../config/features.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    FFScouterActivityController: FFScouterActivityController;
    FFScouterCacheController: FFScouterCacheController;
    FFScouterFlightsController: FFScouterFlightsController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** The same over an open dialog. */
    FFScouterInfoDialog: { openKeySetup?: boolean };
    /** What the service is, the player's consent to it, and its key. */
    FFScouterInfoPage: { openKeySetup?: boolean };
  }
}

/** The outside service that estimates how strong players are, when they are online and when they land. */
export const ffscouter: Feature = {
  pages: {
    FFScouterInfoDialog: () => import("./ffscouter_info_dialog.tsx"),
    FFScouterInfoPage: () => import("./ffscouter_info_page.tsx"),
  },
  controllers: {
    FFScouterActivityController: () => new FFScouterActivityController(),
    FFScouterCacheController: () => new FFScouterCacheController(),
    FFScouterFlightsController: () => new FFScouterFlightsController(),
  },
};
