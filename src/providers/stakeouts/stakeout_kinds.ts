import type { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { clock } from "../../utils/clock.ts";

type Flag<End extends string> = Extract<keyof Stakeout, `${string}${End}`>;

/** One of the changes that a stakeout can wait for. */
export interface StakeoutKind {
  name: "okay" | "hospital" | "revivable" | "landed" | "online" | "life" | "offline";
  enabled: Flag<"Enabled">;
  last: Flag<"Last">;
  holds(profile: BasicProfileModel, stakeout: Stakeout): boolean;
  /** After the player's name. */
  news(stakeout: Stakeout): string;
}

function offlineHours({ lastAction: { status, timestamp } }: BasicProfileModel): number {
  return status === "Offline" && timestamp !== null ? Math.floor((clock.seconds() - timestamp) / 3600) : 0;
}

/** In the order in which they stand everywhere. */
export const stakeoutKinds: readonly StakeoutKind[] = [
  {
    name: "okay",
    enabled: "okayEnabled",
    last: "okayLast",
    holds: ({ status }) => status.state === "Okay",
    news: () => "is now OK!",
  },
  {
    name: "hospital",
    enabled: "hospitalEnabled",
    last: "hospitalLast",
    holds: ({ status }) => status.state === "Hospital",
    news: () => "has been hospitalized!",
  },
  {
    name: "revivable",
    enabled: "revivableEnabled",
    last: "revivableLast",
    holds: ({ revivable }) => revivable === 1,
    news: () => "is now revivable!",
  },
  {
    name: "landed",
    enabled: "landedEnabled",
    last: "landedLast",
    holds: ({ status }) => status.state !== "Traveling",
    news: () => "has landed!",
  },
  {
    name: "online",
    enabled: "onlineEnabled",
    last: "onlineLast",
    holds: ({ lastAction }) => lastAction.status === "Online",
    news: () => "is online!",
  },
  {
    name: "life",
    enabled: "lifeBelowPercentageEnabled",
    last: "lifeBelowPercentageLast",
    holds: ({ life: { current, maximum } }, { lifePercentageLimit }) =>
      current !== null && maximum !== null && current * 100 < lifePercentageLimit * maximum,
    news: ({ lifePercentageLimit }) => `life is below ${lifePercentageLimit}%!`,
  },
  {
    name: "offline",
    enabled: "offlineTimeEnabled",
    last: "offlineTimeLast",
    holds: (profile, { offlineTimeLimit }) => offlineHours(profile) > offlineTimeLimit,
    news: ({ offlineTimeLimit }) => `offline for longer than ${offlineTimeLimit} hours!`,
  },
];

export const enabledKinds = (stakeout: Stakeout) => stakeoutKinds.filter(({ enabled }) => stakeout[enabled]);

/** What the player waits for and has come true between these two looks at somebody. */
export const newsBetween = (before: Stakeout, now: Stakeout) =>
  enabledKinds(now).filter(({ last }) => !before[last] && now[last]);
