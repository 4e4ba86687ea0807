import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { FFScouterFlight } from "../../models/ffscouter/responses.ts";
import type { FFScouterActivityPattern } from "../../providers/ffscouter/activity_pattern.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import type { FFScouterInfoPageProps } from "./ffscouter_info_page_state.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    FFScouterActivityController: FFScouterActivityController;
    FFScouterCacheController: FFScouterCacheController;
    FFScouterFlightsController: FFScouterFlightsController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Shows at which hours a player is usually online. */
    FFScouterActivityDialog: { pattern: FFScouterActivityPattern; playerName?: string };
    /** Shows when a player's flight lands. */
    FFScouterFlightDialog: { flight: FFScouterFlight };
    /** Shows the FFScouter info page above an open dialog. */
    FFScouterInfoPageDialog: FFScouterInfoPageProps;
    /** Explains FFScouter, asks for the user's consent, and sets up an API key for it. */
    FFScouterInfoPage: FFScouterInfoPageProps;
  }
}

/** FFScouter: an external service that estimates players' strength, online hours and landing times. */
export const ffscouterFeature = {
  pages: {
    FFScouterActivityDialog: () => import("../../widgets/ffscouter/ffscouter_activity_dialog.tsx"),
    FFScouterFlightDialog: () => import("../../widgets/ffscouter/ffscouter_flight_dialog.tsx"),
    FFScouterInfoPageDialog: () => import("./ffscouter_info_dialog.tsx"),
    FFScouterInfoPage: () => import("./ffscouter_info_page.tsx"),
  },
  controllerFactories: {
    FFScouterActivityController: () => new FFScouterActivityController(),
    FFScouterCacheController: () => new FFScouterCacheController(),
    FFScouterFlightsController: () => new FFScouterFlightsController(),
  },
  // Clears the cached fair-fight values when another player signs in, because they apply to one attacker only.
  onDifferentPlayerSignedIn: () => the("FFScouterCacheController").clearCache(),
} satisfies Feature;
