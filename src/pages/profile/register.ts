import type { Feature } from "../../config/features.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { ReviveServiceName } from "../../services/external/revive_services.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Offers a revive request. If `profile` is null, the dialog fetches it when the user sends the request. */
    ReviveDialog: { service: ReviveServiceName; profile: OwnProfileExtended | null };
  }
}

export const profileFeature: Feature = {
  pages: {
    "section:profile": () => import("./profile_page.tsx"),
    ReviveDialog: () => import("../../widgets/revive/revive_dialog.tsx"),
  },
};
