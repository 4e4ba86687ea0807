import type { Feature } from "../../config/features.ts";
import { find } from "../../config/registry.ts";
import { addLeft, forgetLeft } from "./add_by_id.ts";
import type { ListedPlayer } from "./player_lists.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Puts somebody into the player's lists, or takes them out. */
    ProfileCheckAddDialog: ListedPlayer;
  }
}

export const playerLists: Feature = {
  pages: {
    ProfileCheckAddDialog: async () => {
      // What its buttons offer depends on who is in the lists.
      await Promise.all([
        find("TargetsProvider")?.loaded,
        find("StakeoutsController")?.list.loaded,
        find("WarController")?.loaded,
      ]);
      return import("./profile_check_add_dialog.tsx");
    },
  },
  started: addLeft,
  playerChanged: forgetLeft,
};
