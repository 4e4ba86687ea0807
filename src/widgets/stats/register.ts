import type { Feature } from "../../config/features.ts";
import type { PublicFigures } from "../../providers/strength/training.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** All that is known of how strong somebody is. Without `figures` it asks the game for them. */
    StatsDialog: { playerId: number; playerName: string; figures?: PublicFigures };
  }
}

export const stats: Feature = {
  pages: { StatsDialog: () => import("./stats_dialog.tsx") },
};
