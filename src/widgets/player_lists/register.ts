import type { Feature } from "../../config/features.ts";
import { find } from "../../config/registry.ts";
import { importAppFile } from "../../utils/load_app_files.ts";
import type { PlayerReference } from "./list_memberships.ts";
import { discardPendingIds, hasPendingIds } from "./pending_ids.ts";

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
  async onAppStarted() {
    if (!hasPendingIds()) return;
    const { addPendingIdsAfterAppReload } = await importAppFile(() => import("./add_id_to_list.ts"));
    await addPendingIdsAfterAppReload();
  },
  onSignInOrOut: discardPendingIds,
} satisfies Feature;
