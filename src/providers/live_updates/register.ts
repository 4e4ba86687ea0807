import { reaction } from "mobx";
import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { LiveActivityController } from "./live_activity_controller.ts";
import { racingUpdate } from "./racing_update.ts";
import { travelUpdate } from "./travel_update.ts";

declare module "../../config/registry.ts" {
  interface Known {
    LiveActivityTravelController: LiveActivityController;
    LiveActivityRacingController: LiveActivityController;
  }
}

async function endBoth() {
  await Promise.all([the("LiveActivityTravelController").end(), the("LiveActivityRacingController").end()]);
}

function follow(isOn: () => boolean, controller: LiveActivityController) {
  const turn = (on: boolean) =>
    unawaited(async () => (on ? controller.activate() : controller.deactivate()), "live update");
  reaction(isOn, turn, { fireImmediately: true });
}

/** The flight and the race that the player follows without opening the app. */
export const liveUpdates: Feature = {
  controllers: {
    LiveActivityTravelController: () => new LiveActivityController("travel", travelUpdate),
    LiveActivityRacingController: () => new LiveActivityController("racing", racingUpdate),
  },
  started() {
    const settings = the("SettingsProvider");
    follow(() => settings.androidLiveActivitiesTravelEnabled, the("LiveActivityTravelController"));
    follow(() => settings.androidLiveActivitiesRacingEnabled, the("LiveActivityRacingController"));
  },
  playerChanged: endBoth,
  keyRemoved: endBoth,
};
