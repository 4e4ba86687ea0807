import type { Feature } from "../../config/features.ts";
import { findMade } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { AwardsProvider } from "../../providers/awards/awards_provider.ts";
import type { GraphEntry } from "./awards_state.ts";

declare module "../../config/registry.ts" {
  interface Known {
    AwardsProvider: AwardsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** How rare awards are. */
    AwardsGraphs: { entries: readonly GraphEntry[] };
  }
}

/** The player's honors and medals, and how far the next ones are. */
export const awards: Feature = {
  pages: {
    "section:awards": () => import("./awards_page.tsx"),
    AwardsGraphs: () => import("./awards_graphs.tsx"),
  },
  providers: { AwardsProvider: () => new AwardsProvider() },
  playerChanged: () => findMade("AwardsProvider")?.setPinned([]),
  keyRemoved: () => platform().awards.signOut(),
};
