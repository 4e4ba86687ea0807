import type { Feature } from "../../config/features.ts";
import { find } from "../../config/registry.ts";
import type { PlayerReference } from "./list_memberships.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Adds a player to the user's lists or removes them. */
    ProfileCheckAddDialog: PlayerReference;
  }
}

export const playerListsFeature = {
  pages: {
    ProfileCheckAddDialog: async () => {
      // Waits until the lists are loaded on which the dialog's buttons depend.
      await Promise.all([
        find("TargetsProvider")?.whenLoaded,
        find("StakeoutsController")?.stakeoutList.whenLoaded,
        find("WarController")?.whenLoaded,
      ]);
      return import("./profile_check_add_dialog.tsx");
    },
  },
} satisfies Feature;
