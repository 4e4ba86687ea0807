import type { NotificationType } from "../../services/exact_alarms.ts";

/** What the player can be alerted to from the dashboard, and the number that its notification has. */
export const profileNotifications = {
  travel: 201,
  energy: 101,
  nerve: 102,
  life: 103,
  hospital: 107,
  jail: 108,
  drugs: 104,
  medical: 105,
  education: 113,
  virus: 114,
  booster: 106,
  rankedWar: 109,
  raceStart: 110,
} as const;

export type ProfileNotification = keyof typeof profileNotifications;

/** The setting for how the player wants to be alerted to it. */
export const kindSetting = (event: ProfileNotification) =>
  `${event === "drugs" ? "drug" : event}NotificationType` as const;

/** Events that the player can be alerted to some time before they come. */
export type TimedNotification = "hospital" | "jail" | "rankedWar" | "raceStart";

const kindNames = { notification: "Notification", alarm: "Alarm", timer: "Timer" } as const;

/** The setting for how long before: in seconds, for an alarm in minutes. For a flight it is a code. */
export const aheadSetting = <E extends TimedNotification | "travel">(event: E, kind: NotificationType) =>
  `${event}${kindNames[kind]}Ahead` as const;
