import type { NotificationType } from "../../services/exact_alarms.ts";

/** Events for which the dashboard offers reminders, with the ids of their notifications. */
export const profileNotificationIds = {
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

export type ProfileNotification = keyof typeof profileNotificationIds;

/** Returns the name of the setting that holds the notification type (notification, alarm or timer) for an event. */
export const getNameOfNotificationTypeSetting = (event: ProfileNotification) =>
  `${event === "drugs" ? "drug" : event}NotificationType` as const;

/** Events for which the user can choose how many seconds or minutes earlier the reminder comes. */
export type EventWithNumericAheadTime = "hospital" | "jail" | "rankedWar" | "raceStart";

const notificationAlarmTimerSettingWords = { notification: "Notification", alarm: "Alarm", timer: "Timer" } as const;

/**
 * Returns the name of the setting for how early a reminder comes: in seconds, for an alarm in minutes. For travel the
 * setting is a code.
 */
export const getNameOfAheadSetting = <E extends EventWithNumericAheadTime | "travel">(
  event: E,
  notificationType: NotificationType,
) => `${event}${notificationAlarmTimerSettingWords[notificationType]}Ahead` as const;
