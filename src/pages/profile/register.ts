import type { Feature } from "../../config/features.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { ReviveServiceName } from "../../services/external/revive_services.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Without a profile it asks the game for one when the player calls for help. */
    ReviveDialog: { service: ReviveServiceName; profile: OwnProfileExtended | null };
  }
}

export const profile: Feature = {
  pages: {
    "section:profile": () => import("./profile_page.tsx"),
    ReviveDialog: () => import("../../widgets/revive/revive_dialog.tsx"),
  },
};
