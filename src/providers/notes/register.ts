import type { Feature } from "../../config/features.ts";
import { PlayerNotesController } from "./player_notes_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    PlayerNotesController: PlayerNotesController;
  }
}

export const playerNotesFeature = {
  controllerFactories: { PlayerNotesController: () => new PlayerNotesController() },
} satisfies Feature;
