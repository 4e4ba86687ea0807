import type { Feature } from "../../config/features.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { ReviveServiceId } from "../../services/external/revive_services.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /**
     * Asks whether to request a revive for the user from this service. If the user's `profile` is null, the dialog
     * fetches it when the user confirms.
     */
    ReviveDialog: { service: ReviveServiceId; profile: OwnProfileExtended | null };
  }
}

/** The dashboard, the app's home page, and the dialog for revive requests. */
export const profileFeature = {
  pages: {
    "section:profile": () => import("./profile_page.tsx"),
    ReviveDialog: () => import("../../widgets/revive/revive_dialog.tsx"),
  },
} satisfies Feature;
