import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { OwnStatusController } from "./own_status_controller.ts";

declare module "../../config/registry.ts" {
  interface Known {
    OwnStatusController: OwnStatusController;
  }
}

/** The user's own status and the alerts for its events. */
export const ownStatus: Feature = {
  controllers: { OwnStatusController: () => new OwnStatusController() },
  onStarted() {
    const status = the("OwnStatusController");
    status.alerts.followSettings();
    // The app was opened in a hidden browser tab, so nothing is fetched until the user looks at it.
    if (globalThis.document?.hidden) status.setPaused(true);
  },
  onPaused: () => the("OwnStatusController").setPaused(true),
  onResumed: () => the("OwnStatusController").setPaused(false),
  onPlayerChanged: () => the("OwnStatusController").clear(),
};
