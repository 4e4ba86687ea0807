import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { OwnStatusController } from "./own_status_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    OwnStatusController: OwnStatusController;
  }
}

/** How the player stands, when that ends, and the alerts that they set for it. */
export const ownStatus: Feature = {
  controllers: { OwnStatusController: () => new OwnStatusController() },
  started() {
    const status = the("OwnStatusController");
    status.alerts.follow();
    // Opened behind another page, it asks nothing until the player looks at it.
    if (globalThis.document?.hidden) status.pause(true);
  },
  paused: () => the("OwnStatusController").pause(true),
  resumed: () => the("OwnStatusController").pause(false),
  playerChanged: () => the("OwnStatusController").forget(),
};
