import type { Feature } from "../../config/features.ts";
import type { ProfileSummary } from "../../providers/strength/training.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /**
     * Shows everything that is known about a player's strength. Without `profileSummary`, the dialog loads it from
     * the game.
     */
    StatsDialog: { playerId: number; playerName: string; profileSummary?: ProfileSummary };
  }
}

export const statsFeature = {
  pages: { StatsDialog: () => import("./stats_dialog.tsx") },
} satisfies Feature;
