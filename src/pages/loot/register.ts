import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** How, and how early, the player is reminded of a level or an attack. */
    LootNotificationsAndroid: { hasSchedule: boolean };
    /** Who the players are that attack together. */
    LootRangersExplanationDialog: object;
  }
}

/** When a boss can be attacked for the best loot. */
export const loot: Feature = {
  pages: {
    "section:loot": () => import("./loot_page.tsx"),
    LootNotificationsAndroid: () => import("./loot_notifications_page.tsx"),
    LootRangersExplanationDialog: () => import("./loot_rangers_explanation_dialog.tsx"),
  },
};
