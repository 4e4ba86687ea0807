import { the } from "../../config/registry.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";

/** How long before an event a reminder comes: the stored code, its label, and the time in seconds. */
type LeadTime = readonly [code: string, label: string, seconds: number];

const commonLeadTimes: readonly LeadTime[] = [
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

/** Lead times that the user can choose for each kind of reminder. */
export const leadTimes: Record<NotificationType, readonly LeadTime[]> = {
  notification: commonLeadTimes,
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
  timer: commonLeadTimes,
};

export const leadTimeSettingNames = {
  notification: "lootNotificationAhead",
  alarm: "lootAlarmAhead",
  timer: "lootTimerAhead",
} as const;

/** Returns the chosen lead time. An unknown stored code counts as the longest lead time. */
export function getChosenLeadTime(kind: NotificationType): LeadTime {
  const storedCode = the("SettingsProvider")[leadTimeSettingNames[kind]];
  return leadTimes[kind].find(([code]) => code === storedCode) ?? leadTimes[kind].at(-1)!;
}
