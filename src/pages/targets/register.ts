import type { Feature } from "../../config/features.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";

declare module "../../config/registry.ts" {
  interface Known {
    TargetsProvider: TargetsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    TargetDetailsPage: { playerId: number };
  }
}

/** Whom the player keeps for attacking. */
export const targets: Feature = {
  pages: { TargetDetailsPage: () => import("./target_details_page.tsx") },
  providers: { TargetsProvider: () => new TargetsProvider() },
};
