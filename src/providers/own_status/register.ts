import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { OwnStatusController } from "./own_status_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    OwnStatusController: OwnStatusController;
  }
}

/** The user's own status and the reminders for its events. */
export const ownStatusFeature = {
  controllerFactories: { OwnStatusController: () => new OwnStatusController() },
  onAppStarted() {
    const status = the("OwnStatusController");
    status.ownReminders.startReschedulingOnSettingsChange();
    // Pauses fetching if the app was opened in a hidden browser tab.
    if (globalThis.document?.hidden) status.setFetchingPaused(true);
  },
  onAppPaused: () => the("OwnStatusController").setFetchingPaused(true),
  onAppResumed: () => the("OwnStatusController").setFetchingPaused(false),
  onSignInOrOut: () => the("OwnStatusController").clearPlayerData(),
} satisfies Feature;
