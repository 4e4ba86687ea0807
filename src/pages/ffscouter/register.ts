import type { Feature } from "../../config/features.ts";
import { FFScouterCacheController } from "../../providers/ffscouter/ffscouter_cache_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    FFScouterCacheController: FFScouterCacheController;
  }
}

/** The outside service that estimates how strong players are, when they are online and when they land. */
export const ffscouter: Feature = {
  controllers: { FFScouterCacheController: () => new FFScouterCacheController() },
};
