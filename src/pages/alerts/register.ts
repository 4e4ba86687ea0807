import type { Feature } from "../../config/features.ts";
import type { FactionAccessCheckState } from "./alerts_settings_state.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Explains that all alerts are switched off after five days without using the app. */
    AlertsExpiryExplanation: object;
    AlertsTroubleshootingPage: object;
    /** Shows examples of discreet notifications. */
    DiscreetInfo: object;
    /** Selects the kinds of events that the user gets no alerts for. */
    EventsFilterDialog: object;
    LootAlertsDialog: object;
    RefillsRequestedDialog: object;
    /** Explains the setting by which the user's API key serves the faction's alerts while the user gets none. */
    ShareKeyWithoutRetalAlertsExplanation: object;
    RetalsGeneralExplanation: { factionAccess: FactionAccessCheckState };
    RetalsNotificationTapExplanation: object;
    /** Sets the hours without chat notifications. */
    SendbirdDoNotDisturbDialog: object;
  }
}

const loadExplanations = () => import("./alerts_explanations.tsx");
const loadChoiceDialogs = () => import("./alerts_choices.tsx");

/** Settings for the notifications that the cloud's alert server sends, even while the app is closed. */
export const alertsFeature = {
  pages: {
    "section:alerts": () => import("./alerts_settings.tsx"),
    AlertsExpiryExplanation: async () => ({ default: (await loadExplanations()).AlertsExpiryExplanation }),
    AlertsTroubleshootingPage: () => import("./alerts_troubleshooting_page.tsx"),
    DiscreetInfo: () => import("./discreet_info.tsx"),
    EventsFilterDialog: async () => ({ default: (await loadChoiceDialogs()).EventsFilterDialog }),
    LootAlertsDialog: () => import("./loot_alerts_dialog.tsx"),
    RefillsRequestedDialog: async () => ({ default: (await loadChoiceDialogs()).RefillsRequestedDialog }),
    ShareKeyWithoutRetalAlertsExplanation: async () => ({
      default: (await loadExplanations()).ShareKeyWithoutRetalAlertsExplanation,
    }),
    RetalsGeneralExplanation: async () => ({ default: (await loadExplanations()).RetalsGeneralExplanation }),
    RetalsNotificationTapExplanation: async () => ({
      default: (await loadExplanations()).RetalsNotificationTapExplanation,
    }),
    SendbirdDoNotDisturbDialog: () => import("./do_not_disturb_dialog.tsx"),
  },
} satisfies Feature;
