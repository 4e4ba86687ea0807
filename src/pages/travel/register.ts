import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { DepartureReminders } from "../../providers/travel/departure_reminders.ts";
import type { DelayedDeparture } from "../../services/travel/delayed_departures.ts";

declare module "../../config/registry.ts" {
  interface Known {
    DepartureReminders: DepartureReminders;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Reminds the player to leave in time for a restock. */
    DelayedTravelDialog: DelayedDeparture;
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
  providers: { DepartureReminders: () => new DepartureReminders() },
  onStarted: () => void the("DepartureReminders").followSettings(),
};
