import { the } from "../../config/registry.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";

/** As it is stored, as it reads, and in seconds. */
type Lead = readonly [code: string, label: string, seconds: number];

const soon: readonly Lead[] = [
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

/** How long before its moment each kind of reminder can come. */
export const leads: Record<NotificationType, readonly Lead[]> = {
  notification: soon,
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
  timer: soon,
};

export const leadSetting = {
  notification: "lootNotificationAhead",
  alarm: "lootAlarmAhead",
  timer: "lootTimerAhead",
} as const;

/** The player's choice; one that isn't offered counts as the longest. */
export function leadOf(kind: NotificationType): Lead {
  const stored = the("SettingsProvider")[leadSetting[kind]];
  return leads[kind].find(([code]) => code === stored) ?? leads[kind].at(-1)!;
}
