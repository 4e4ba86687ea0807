import type { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { clock } from "../../utils/clock.ts";

type StakeoutFieldEndingWith<End extends string> = Extract<keyof Stakeout, `${string}${End}`>;

/**
 * A kind of event that the user can watch a player for. `enabledField` and `lastStateField` name the fields of a
 * stakeout for "the user watches for this event" and "the condition was true at the last fetch".
 */
export interface StakeoutKind {
  id: "okay" | "hospital" | "revivable" | "landed" | "online" | "life" | "offline";
  enabledField: StakeoutFieldEndingWith<"Enabled">;
  lastStateField: StakeoutFieldEndingWith<"Last">;
  isConditionMet(profile: BasicProfileModel, stakeout: Stakeout): boolean;
  /** Returns the text of the alert, to follow the player's name. */
  getAlertTextAfterName(stakeout: Stakeout): string;
}

function getHoursOfflineOrZero({ lastAction: { status, timestamp } }: BasicProfileModel): number {
  return status === "Offline" && timestamp !== null ? Math.floor((clock.getEpochSeconds() - timestamp) / 3600) : 0;
}

/** All kinds, in the order in which the app shows them. */
export const stakeoutKinds: readonly StakeoutKind[] = [
  {
    id: "okay",
    enabledField: "okayEnabled",
    lastStateField: "okayLast",
    isConditionMet: ({ status }) => status.state === "Okay",
    getAlertTextAfterName: () => "is now OK!",
  },
  {
    id: "hospital",
    enabledField: "hospitalEnabled",
    lastStateField: "hospitalLast",
    isConditionMet: ({ status }) => status.state === "Hospital",
    getAlertTextAfterName: () => "has been hospitalized!",
  },
  {
    id: "revivable",
    enabledField: "revivableEnabled",
    lastStateField: "revivableLast",
    isConditionMet: ({ revivable }) => revivable === 1,
    getAlertTextAfterName: () => "is now revivable!",
  },
  {
    id: "landed",
    enabledField: "landedEnabled",
    lastStateField: "landedLast",
    isConditionMet: ({ status }) => status.state !== "Traveling",
    getAlertTextAfterName: () => "has landed!",
  },
  {
    id: "online",
    enabledField: "onlineEnabled",
    lastStateField: "onlineLast",
    isConditionMet: ({ lastAction }) => lastAction.status === "Online",
    getAlertTextAfterName: () => "is online!",
  },
  {
    id: "life",
    enabledField: "lifeBelowPercentageEnabled",
    lastStateField: "lifeBelowPercentageLast",
    isConditionMet: ({ life: { current, maximum } }, { lifePercentageLimit }) =>
      current !== null && maximum !== null && current * 100 < lifePercentageLimit * maximum,
    getAlertTextAfterName: ({ lifePercentageLimit }) => `life is below ${lifePercentageLimit}%!`,
  },
  {
    id: "offline",
    enabledField: "offlineTimeEnabled",
    lastStateField: "offlineTimeLast",
    isConditionMet: (profile, { offlineTimeLimit }) => getHoursOfflineOrZero(profile) > offlineTimeLimit,
    getAlertTextAfterName: ({ offlineTimeLimit }) => `offline for longer than ${offlineTimeLimit} hours!`,
  },
];

export const getEnabledKinds = (stakeout: Stakeout) =>
  stakeoutKinds.filter(({ enabledField }) => stakeout[enabledField]);

/** Returns the events that have occurred between two fetches of a player and that the user watches for. */
export const findNewEvents = (oldStakeout: Stakeout, newStakeout: Stakeout) =>
  getEnabledKinds(newStakeout).filter(
    ({ lastStateField }) => !oldStakeout[lastStateField] && newStakeout[lastStateField],
  );
