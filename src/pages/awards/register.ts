import type { Feature } from "../../config/features.ts";
import { findCreatedInstance } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { AwardsProvider } from "../../providers/awards/awards_provider.ts";
import type { AwardGraphBar } from "./awards_state.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    AwardsProvider: AwardsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Graph of how many players have each award. */
    AwardsGraphs: { entries: readonly AwardGraphBar[] };
  }
}

/** The awards page: the user's honors and medals with their progress. */
export const awardsFeature = {
  pages: {
    "section:awards": () => import("./awards_page.tsx"),
    AwardsGraphs: () => import("./awards_graphs.tsx"),
  },
  lazyProviderFactories: { AwardsProvider: () => new AwardsProvider() },
  onSignInOrOut: () => findCreatedInstance("AwardsProvider")?.replacePinnedListLocally([]),
  onPreviousPlayerSignedOut: () => platform().awardsWebsite.signOut(),
} satisfies Feature;
