import type { Feature } from "../../config/features.ts";
import type { PublicFigures } from "../../providers/strength/training.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /**
     * Shows everything that is known about a player's strength. Without `figures`, the dialog loads them from the game.
     */
    StatsDialog: { playerId: number; playerName: string; figures?: PublicFigures };
  }
}

export const stats: Feature = {
  pages: { StatsDialog: () => import("./stats_dialog.tsx") },
};
