import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { Departures } from "../../providers/travel/departures.ts";
import type { Departure } from "../../services/travel/boarding.ts";

declare module "../../config/registry.ts" {
  interface Known {
    Departures: Departures;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Reminds the player to leave in time for a restock. */
    DelayedTravelDialog: Departure;
    /** How early the alerts for a landing come, and how they read. */
    TravelOptionsAndroid: object;
  }
}

/** The player's own journeys. */
export const travel: Feature = {
  pages: {
    DelayedTravelDialog: () => import("../../widgets/travel/delayed_travel_dialog.tsx"),
    TravelOptionsAndroid: () => import("./travel_options_page.tsx"),
    "section:travel": () => import("./travel_page.tsx"),
  },
  providers: { Departures: () => new Departures() },
  started: () => void the("Departures").follow(),
};
