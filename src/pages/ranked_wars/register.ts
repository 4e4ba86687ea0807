import type { Feature } from "../../config/features.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    RankedWarsPage: object;
  }
}

/** Who is at war with whom. */
export const rankedWars: Feature = {
  pages: {
    RankedWarsPage: () => import("./ranked_wars_page.tsx"),
    "section:rankedWars": () => import("./ranked_wars_page.tsx"),
  },
};
