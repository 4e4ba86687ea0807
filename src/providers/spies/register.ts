import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { SpiesController } from "./spies_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    SpiesController: SpiesController;
  }
}

export const spies: Feature = {
  controllers: { SpiesController: () => new SpiesController() },
  // A faction shares them with its own members only.
  anotherPlayer: () => the("SpiesController").deleteSpies(),
};
