import type { Feature } from "../../config/features.ts";
import { findMade, the } from "../../config/registry.ts";
import { reportInterruptedImport } from "../../providers/kept_players/interrupted_import.ts";
import type { AttacksProvider } from "../../providers/targets/attacks_provider.ts";
import type { SyncRow } from "../../providers/targets/ovik_targets.ts";
import { attackedTargets, TargetsProvider } from "../../providers/targets/targets_provider.ts";

declare module "../../config/registry.ts" {
  interface Known {
    TargetsProvider: TargetsProvider;
    AttacksProvider: AttacksProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    TargetDetailsPage: { playerId: number };
    TargetsBackupPage: object;
    TargetsOptionsPage: object;
    OvikTargetsDistribution: { rows: readonly SyncRow[] };
  }
}

/** Whom the player keeps for attacking. */
export const targets: Feature = {
  pages: {
    TargetDetailsPage: () => import("./target_details_page.tsx"),
    TargetsBackupPage: () => import("./targets_backup_page.tsx"),
    TargetsOptionsPage: () => import("./targets_options_page.tsx"),
    OvikTargetsDistribution: () => import("./ovik_targets_distribution.tsx"),
  },
  providers: { TargetsProvider: () => new TargetsProvider() },
  async started() {
    await reportInterruptedImport("targets", () => the("TargetsProvider").list);
    const attacked = attackedTargets.left();
    if (attacked.length > 0) await the("TargetsProvider").updateTargetsAfterAttacks(attacked);
  },
  playerChanged() {
    findMade("AttacksProvider")?.forget();
    findMade("TargetsProvider")?.stop();
  },
  anotherPlayer: () => the("TargetsProvider").forgetFights(),
};
