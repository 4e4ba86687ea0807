import type { Feature } from "../../config/features.ts";
import { find, the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { OwnStatusController } from "./own_status_controller.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    OwnStatusController: OwnStatusController;
  }
}

const loadReminders = () =>
  unawaited(the("OwnStatusController").ownReminders.reminders.loadReminders(), "planned alerts");

/** The user's own status and the reminders for its events. */
export const ownStatusFeature = {
  controllerFactories: { OwnStatusController: () => new OwnStatusController() },
  onAppStarted() {
    const status = the("OwnStatusController");
    status.ownReminders.startReschedulingOnSettingsChange();
    loadReminders();
    status.startRequestsForReminders();
    // Refreshes the marks for fellow faction members in all lists, as the user may have changed factions in the browser.
    // The dashboard refreshes by itself.
    find("WebViewProvider")?.browserHasClosedStream.listen(() => {
      if (the("DrawerPageState").currentSection !== "profile") unawaited(status.refreshOnceIfStale, "own faction");
    });
    // Pauses fetching if the app was opened in a hidden browser tab.
    if (globalThis.document?.hidden) status.setFetchingPaused(true);
  },
  onAppPaused: () => the("OwnStatusController").setFetchingPaused(true),
  onAppResumed: () => the("OwnStatusController").setFetchingPaused(false),
  onSignInOrOut() {
    the("OwnStatusController").clearPlayerData();
    loadReminders();
  },
} satisfies Feature;
