/*
 * Creates one controller for flights and one for races and ties each to its own setting. Once the
 * app has started, a reaction per setting activates or deactivates the controller. Signing in or
 * out ends both live updates, whatever the settings are.
 */
import { reaction } from "mobx";
import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { LiveActivityController } from "./live_activity_controller.ts";
import { chooseRacingUpdate } from "./racing_update.ts";
import { chooseTravelUpdate } from "./travel_update.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    LiveActivityTravelController: LiveActivityController;
    LiveActivityRacingController: LiveActivityController;
  }
}

/**
 * Only ends the updates and leaves the controllers active, so a later change of the status can
 * show a new one.
 */
async function endTravelAndRacingUpdates() {
  await Promise.all([
    the("LiveActivityTravelController").endLiveUpdate(),
    the("LiveActivityRacingController").endLiveUpdate(),
  ]);
}

function followLiveUpdateSetting(isSettingEnabled: () => boolean, controller: LiveActivityController) {
  const setActive = (on: boolean) =>
    unawaited(async () => (on ? controller.activate() : controller.deactivate()), "live update");
  // Without `fireImmediately`, a setting that is already on at the start would activate nothing
  // until it changed.
  reaction(isSettingEnabled, setActive, { fireImmediately: true });
}

/** Live updates: quiet notifications that count down a flight or a race while the app is closed. */
export const liveUpdatesFeature = {
  controllerFactories: {
    LiveActivityTravelController: () => new LiveActivityController("travel", chooseTravelUpdate),
    LiveActivityRacingController: () => new LiveActivityController("racing", chooseRacingUpdate),
  },
  onAppStarted() {
    const settings = the("SettingsProvider");
    followLiveUpdateSetting(() => settings.androidLiveActivitiesTravelEnabled, the("LiveActivityTravelController"));
    followLiveUpdateSetting(() => settings.androidLiveActivitiesRacingEnabled, the("LiveActivityRacingController"));
  },
  onSignInOrOut: endTravelAndRacingUpdates,
  onPreviousPlayerSignedOut: endTravelAndRacingUpdates,
} satisfies Feature;
