import type { Feature } from "../../config/features.ts";
import { findCreatedInstance, the } from "../../config/registry.ts";
import { showToastIfImportInterrupted } from "../../providers/kept_players/interrupted_import.ts";
import type { AttacksProvider } from "../../providers/targets/attacks_provider.ts";
import type { OvikTargetComparisonRow } from "../../providers/targets/ovik_targets.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    TargetsProvider: TargetsProvider;
    AttacksProvider: AttacksProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    TargetDetailsPage: { playerId: number };
    TargetsBackupPage: object;
    TargetsOptionsPage: object;
    OvikTargetsDistribution: { localAndOvikTargetRows: readonly OvikTargetComparisonRow[] };
  }
}

/** Targets: a list of players whom the user attacks regularly. */
export const targetsFeature = {
  pages: {
    TargetDetailsPage: () => import("./target_details_page.tsx"),
    TargetsBackupPage: () => import("./targets_backup_page.tsx"),
    TargetsOptionsPage: () => import("./targets_options_page.tsx"),
    OvikTargetsDistribution: () => import("./ovik_targets_distribution.tsx"),
  },
  lazyProviderFactories: { TargetsProvider: () => new TargetsProvider() },
  onAppStarted: () => showToastIfImportInterrupted("targets", () => the("TargetsProvider").targetList),
  onSignInOrOut() {
    findCreatedInstance("AttacksProvider")?.clearAttacks();
    findCreatedInstance("TargetsProvider")?.stopRefreshAndImport();
  },
  onDifferentPlayerSignedIn: () => the("TargetsProvider").clearFightResults(),
} satisfies Feature;
