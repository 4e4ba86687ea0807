import type { Feature } from "../../config/features.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";

declare module "../../config/registry.ts" {
  interface Known {
    TargetsProvider: TargetsProvider;
  }
}

/** Whom the player keeps for attacking. */
export const targets: Feature = {
  providers: { TargetsProvider: () => new TargetsProvider() },
};
