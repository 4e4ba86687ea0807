import { the } from "../../config/registry.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";

/** A choice for how long before an event a reminder comes: the stored code, its label, and the time in seconds. */
type LeadTimeOption = readonly [code: string, label: string, seconds: number];

const nonAlarmLeadTimeOptions: readonly LeadTimeOption[] = [
  ["exact", "On time", 0],
  ["0", "30 seconds", 30],
  ["1", "1 minute", 60],
  ["2", "2 minutes", 120],
  ["3", "4 minutes", 240],
  ["4", "5 minutes", 300],
  ["5", "6 minutes", 360],
  ["6", "8 minutes", 480],
  ["7", "10 minutes", 600],
];

/** Lead times that the user can choose for each notification type. */
export const leadTimeOptionsByType: Record<NotificationType, readonly LeadTimeOption[]> = {
  notification: nonAlarmLeadTimeOptions,
  alarm: [
    ["exact", "On time", 0],
    ["0", "Same minute", 0],
    ["1", "2 minutes before", 120],
    ["2", "4 minutes before", 240],
    ["3", "5 minutes before", 300],
    ["4", "6 minutes before", 360],
    ["5", "8 minutes before", 480],
    ["6", "10 minutes before", 600],
  ],
  timer: nonAlarmLeadTimeOptions,
};

export const leadTimeSettingNamesByType = {
  notification: "lootNotificationAhead",
  alarm: "lootAlarmAhead",
  timer: "lootTimerAhead",
} as const;

/** Returns the user's choice for this notification type, or the longest lead time if the stored code is unknown. */
export function getChosenLeadTimeOption(notificationType: NotificationType): LeadTimeOption {
  const storedCode = the("SettingsProvider")[leadTimeSettingNamesByType[notificationType]];
  return (
    leadTimeOptionsByType[notificationType].find(([code]) => code === storedCode) ??
    leadTimeOptionsByType[notificationType].at(-1)!
  );
}
