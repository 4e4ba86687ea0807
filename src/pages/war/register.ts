import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    WarController: WarController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    MemberDetailsPage: { playerId: number };
    /** Shares an attack target with others. `estimate`: the estimated stats shown in the war roster. */
    ShareAttackDialog: { targetId: number; targetName: string; estimate: string };
    ShareStatsDialog: object;
  }
}

/** Interval at which the members are updated while a reminder waits for a release, also after a failed update. */
const updateForRemindersSeconds = 60;
/** Age up to which the members count as updated, e.g. by the war page. */
const maxMemberAgeForRemindersMs = 30_000;

/**
 * Updates the members while a reminder waits for a release and the war page doesn't update them. Many leave hospital
 * early, and their reminders have to go.
 */
function updateMembersForReleaseReminders() {
  const { memberReleaseReminders, memberUpdater } = the("WarController");
  if (memberReleaseReminders.plannedReminders.length > 0 && !globalThis.document?.hidden)
    unawaited(memberUpdater.updateMembershipIfDue(maxMemberAgeForRemindersMs), "release reminders");
}

/** War: enemy factions and their members. */
export const warFeature = {
  pages: {
    MemberDetailsPage: () => import("./member_details_page.tsx"),
    ShareAttackDialog: () => import("./share_attack_dialog.tsx"),
    ShareStatsDialog: () => import("./share_stats_dialog.tsx"),
  },
  controllerFactories: { WarController: () => new WarController() },
  async onAppStarted() {
    taskTicker.runEverySeconds(updateForRemindersSeconds, updateMembersForReleaseReminders);
    await the("WarController").memberUpdater.updateMembershipIfDue();
  },
  onAppResumed: () => the("WarController").memberUpdater.updateMembershipIfDue(),
  onSignInOrOut: () => the("WarController").memberUpdater.restartAfterUserChange(),
  onDifferentPlayerSignedIn: () => the("WarController").clearFightResultsAndComparisons(),
} satisfies Feature;
