import type { Feature } from "../../config/features.ts";
import type { FactionAccess } from "./alerts_settings_state.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    AlertsInfoDialog: object;
    AlertsTroubleshootingPage: object;
    /** What discreet notifications look like. */
    DiscreetInfo: object;
    EventsFilterDialog: object;
    LootAlertsDialog: object;
    RefillsRequestedDialog: object;
    RetalsDonorExplanation: object;
    RetalsGeneralExplanation: { access: FactionAccess };
    RetalsNotificationExplanation: object;
    /** When the player wants to hear nothing of the chat. */
    SendbirdDoNotDisturbDialog: object;
  }
}

const explanations = () => import("./alerts_explanations.tsx");
const choices = () => import("./alerts_choices.tsx");

/** What the server tells the player of, also with the app closed. */
export const alerts: Feature = {
  pages: {
    "section:alerts": () => import("./alerts_settings.tsx"),
    AlertsInfoDialog: async () => ({ default: (await explanations()).AlertsInfoDialog }),
    AlertsTroubleshootingPage: () => import("./alerts_troubleshooting_page.tsx"),
    DiscreetInfo: () => import("./discreet_info.tsx"),
    EventsFilterDialog: async () => ({ default: (await choices()).EventsFilterDialog }),
    LootAlertsDialog: () => import("./loot_alerts_dialog.tsx"),
    RefillsRequestedDialog: async () => ({ default: (await choices()).RefillsRequestedDialog }),
    RetalsDonorExplanation: async () => ({ default: (await explanations()).RetalsDonorExplanation }),
    RetalsGeneralExplanation: async () => ({ default: (await explanations()).RetalsGeneralExplanation }),
    RetalsNotificationExplanation: async () => ({ default: (await explanations()).RetalsNotificationExplanation }),
    SendbirdDoNotDisturbDialog: () => import("./do_not_disturb_dialog.tsx"),
  },
};
