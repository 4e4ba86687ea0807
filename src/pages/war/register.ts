import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { WarController } from "../../providers/war/war_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    WarController: WarController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    MemberDetailsPage: { playerId: number };
    /** `estimate`: as the list that it is opened from holds it. */
    ShareAttackDialog: { playerId: number; name: string; estimate: string };
    ShareStatsDialog: object;
  }
}

/** The factions that the player's own is at war with. */
export const war: Feature = {
  pages: {
    MemberDetailsPage: () => import("./member_details_page.tsx"),
    ShareAttackDialog: () => import("./share_attack_dialog.tsx"),
    ShareStatsDialog: () => import("./share_stats_dialog.tsx"),
  },
  controllers: { WarController: () => new WarController() },
  started: () => the("WarController").updates.check(),
  resumed: () => the("WarController").updates.check(),
  playerChanged: () => the("WarController").updates.begin(),
  anotherPlayer: () => the("WarController").forgetFights(),
};
