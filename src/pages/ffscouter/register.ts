import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { FFScouterFlight } from "../../models/ffscouter/responses.ts";
import type { FFScouterActivityPattern } from "../../providers/ffscouter/activity_pattern.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import type { FFScouterInfoPageProps } from "./ffscouter_info_page_state.ts";

declare module "../../config/registry.ts" {
  interface Known {
    FFScouterActivityController: FFScouterActivityController;
    FFScouterCacheController: FFScouterCacheController;
    FFScouterFlightsController: FFScouterFlightsController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** When somebody is usually online. */
    FFScouterActivityDialog: { pattern: FFScouterActivityPattern; name?: string };
    /** When somebody lands. */
    FFScouterFlightDialog: { flight: FFScouterFlight };
    /** The same over an open dialog. */
    FFScouterInfoDialog: FFScouterInfoPageProps;
    /** What the service is, the player's consent to it, and its key. */
    FFScouterInfoPage: FFScouterInfoPageProps;
  }
}

/** The outside service that estimates how strong players are, when they are online and when they land. */
export const ffscouter: Feature = {
  pages: {
    FFScouterActivityDialog: () => import("../../widgets/ffscouter/ffscouter_activity_dialog.tsx"),
    FFScouterFlightDialog: () => import("../../widgets/ffscouter/ffscouter_flight_dialog.tsx"),
    FFScouterInfoDialog: () => import("./ffscouter_info_dialog.tsx"),
    FFScouterInfoPage: () => import("./ffscouter_info_page.tsx"),
  },
  controllers: {
    FFScouterActivityController: () => new FFScouterActivityController(),
    FFScouterCacheController: () => new FFScouterCacheController(),
    FFScouterFlightsController: () => new FFScouterFlightsController(),
  },
  // How fair a fight is depends on who fights.
  onAnotherPlayer: () => the("FFScouterCacheController").clearCache(),
};
