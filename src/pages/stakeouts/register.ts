import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { type ShowStakeoutAlertFunction, StakeoutsController } from "../../providers/stakeouts/stakeouts_controller.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    StakeoutsController: StakeoutsController;
  }
}

const loadCodeAndShowAlert: ShowStakeoutAlertFunction = (stakeout, metConditions) =>
  unawaited(
    async () => (await import("./stakeout_alert.tsx")).showStakeoutAlertToast({ stakeout, metConditions }),
    "stakeout alert",
  );

/** Stakeouts: watches chosen players and alerts the user when a condition is met, e.g. a player comes online. */
export const stakeoutsFeature = {
  pages: { "section:stakeouts": () => import("./stakeouts_page.tsx") },
  controllerFactories: { StakeoutsController: () => new StakeoutsController(loadCodeAndShowAlert) },
  onAppStarted() {
    // Starts the stakeout timer, unless the app is opened in a background tab. There it starts once the tab becomes
    // visible.
    if (!globalThis.document?.hidden) the("StakeoutsController").startTimer();
  },
  onAppPaused: () => the("StakeoutsController").stopTimer(),
  onAppResumed: () => the("StakeoutsController").startTimer(),
} satisfies Feature;
