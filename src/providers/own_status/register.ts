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
    status.ownReminders.reminders.startFollowingSettings();
    loadReminders();
    status.startRequestsForReminders();
    // Refreshes the marks for fellow faction members in all lists, as the user may have changed factions. The dashboard
    // refreshes by itself.
    find("WebViewProvider")?.browserHasClosedStream.listen(() => {
      if (the("DrawerPageState").currentSection !== "profile") unawaited(status.refreshOnceIfStale, "own faction");
    });
    // Pauses fetching if the app was opened in a hidden browser tab.
    if (globalThis.document?.hidden) status.setFetchingPaused(true);
  },
  onAppPaused() {
    const status = the("OwnStatusController");
    status.setFetchingPaused(true);
    // Moves the reminders: the user may have spent their energy and locked the phone right after the last tap.
    if (status.ownReminders.hasReminderDependingOnStatus) unawaited(status.refreshAfterGameAction, "own status");
  },
  onAppResumed: () => the("OwnStatusController").setFetchingPaused(false),
  onSignInOrOut() {
    the("OwnStatusController").clearPlayerData();
    loadReminders();
  },
} satisfies Feature;
