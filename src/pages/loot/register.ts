import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Options for loot reminders: their type and how early they come. */
    LootNotificationsAndroid: { isRangersScheduleOnLootPage: boolean };
    /** Explains the Loot Rangers, a group of players who attack bosses together. */
    LootRangersExplanationDialog: object;
  }
}

/** Loot: bosses (NPCs) that players attack for loot, and the times of their loot levels. */
export const lootFeature = {
  pages: {
    "section:loot": () => import("./loot_page.tsx"),
    LootNotificationsAndroid: () => import("./loot_notifications_page.tsx"),
    LootRangersExplanationDialog: () => import("./loot_rangers_explanation_dialog.tsx"),
  },
} satisfies Feature;
