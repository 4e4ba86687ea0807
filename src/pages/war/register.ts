import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { WarController } from "../../providers/war/war_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    WarController: WarController;
  }
}

/** The factions that the player's own is at war with. */
export const war: Feature = {
  controllers: { WarController: () => new WarController() },
  paused: () => the("WarController").storeSettings(),
};
