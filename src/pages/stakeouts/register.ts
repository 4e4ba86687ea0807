import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { type ShowStakeoutAlert, StakeoutsController } from "../../providers/stakeouts/stakeouts_controller.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface Known {
    StakeoutsController: StakeoutsController;
  }
}

const showAlert: ShowStakeoutAlert = (stakeout, metConditions) =>
  unawaited(
    async () => (await import("./stakeout_alert.tsx")).showStakeoutAlert({ stakeout, metConditions }),
    "stakeout alert",
  );

/** Players whom the player waits for. */
export const stakeouts: Feature = {
  pages: { "section:stakeouts": () => import("./stakeouts_page.tsx") },
  controllers: { StakeoutsController: () => new StakeoutsController(showAlert) },
  onStarted() {
    // Opened behind another page, it begins once the player looks at it.
    if (!globalThis.document?.hidden) the("StakeoutsController").startTimer();
  },
  onPaused: () => the("StakeoutsController").stopTimer(),
  onResumed: () => the("StakeoutsController").startTimer(),
};
