import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    RankedWarsPage: object;
  }
}

/** Ranked wars: all current, upcoming and finished wars between factions. */
export const rankedWarsFeature = {
  pages: {
    RankedWarsPage: () => import("./ranked_wars_page.tsx"),
    "section:rankedWars": () => import("./ranked_wars_page.tsx"),
  },
} satisfies Feature;
