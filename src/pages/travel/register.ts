import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { DepartureReminders } from "../../providers/travel/departure_reminders.ts";
import type { PlannedDeparture } from "../../services/travel/delayed_departures.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    DepartureReminders: DepartureReminders;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Sets a reminder to take off in time for a restock abroad. */
    DelayedTravelDialog: PlannedDeparture;
    /** Options for landing reminders: how early they come, and the notification's text. */
    TravelOptionsAndroid: object;
  }
}

/** Travel: the user's own flights, landing and departure reminders. */
export const travelFeature = {
  pages: {
    DelayedTravelDialog: () => import("../../widgets/travel/delayed_travel_dialog.tsx"),
    TravelOptionsAndroid: () => import("./travel_options_page.tsx"),
    "section:travel": () => import("./travel_page.tsx"),
  },
  lazyProviderFactories: { DepartureReminders: () => new DepartureReminders() },
  onAppStarted: () => void the("DepartureReminders").reminders.startFollowingSettings(),
} satisfies Feature;
