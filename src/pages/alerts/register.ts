import type { Feature } from "../../config/features.ts";
import type { FactionAccess } from "./alerts_settings_state.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    AlertsInfoDialog: object;
    AlertsTroubleshootingPage: object;
    /** Shows examples of discreet notifications. */
    DiscreetInfo: object;
    EventsFilterDialog: object;
    LootAlertsDialog: object;
    RefillsRequestedDialog: object;
    RetalsDonorExplanation: object;
    RetalsGeneralExplanation: { access: FactionAccess };
    RetalsNotificationExplanation: object;
    /** Sets the hours without chat notifications. */
    SendbirdDoNotDisturbDialog: object;
  }
}

const loadExplanations = () => import("./alerts_explanations.tsx");
const loadChoiceDialogs = () => import("./alerts_choices.tsx");

/** Notifications sent by the cloud's alert server, even while the app is closed. */
export const alertsFeature: Feature = {
  pages: {
    "section:alerts": () => import("./alerts_settings.tsx"),
    AlertsInfoDialog: async () => ({ default: (await loadExplanations()).AlertsInfoDialog }),
    AlertsTroubleshootingPage: () => import("./alerts_troubleshooting_page.tsx"),
    DiscreetInfo: () => import("./discreet_info.tsx"),
    EventsFilterDialog: async () => ({ default: (await loadChoiceDialogs()).EventsFilterDialog }),
    LootAlertsDialog: () => import("./loot_alerts_dialog.tsx"),
    RefillsRequestedDialog: async () => ({ default: (await loadChoiceDialogs()).RefillsRequestedDialog }),
    RetalsDonorExplanation: async () => ({ default: (await loadExplanations()).RetalsDonorExplanation }),
    RetalsGeneralExplanation: async () => ({ default: (await loadExplanations()).RetalsGeneralExplanation }),
    RetalsNotificationExplanation: async () => ({ default: (await loadExplanations()).RetalsNotificationExplanation }),
    SendbirdDoNotDisturbDialog: () => import("./do_not_disturb_dialog.tsx"),
  },
};
