import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { SpiesController } from "./spies_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    SpiesController: SpiesController;
  }
}

export const spiesFeature = {
  controllerFactories: { SpiesController: () => new SpiesController() },
  // Deletes the spies when another player signs in, because a faction shares spies only with its own members.
  onDifferentPlayerSignedIn: () => the("SpiesController").deleteSpies(),
} satisfies Feature;
