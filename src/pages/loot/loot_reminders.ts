import { the } from "../../config/registry.ts";
import type { LootModel, LootRangersSchedule } from "../../models/loot/loot_model.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { type ReminderContent, RemindersForEventKind } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { getLevelStartMs } from "../../services/loot_levels.ts";
import { getRangersAttackTexts } from "../../services/loot_rangers.ts";
import { getChannel } from "../../services/notification_channels.ts";
import { getChosenLeadTimeOption } from "./lead_times.ts";

interface LootDataSource {
  getBoss(id: string): LootModel | undefined;
  /** Attack schedule of the Loot Rangers; null while unknown. */
  rangersSchedule: LootRangersSchedule | null;
}

/** Reminder id of the next Loot Rangers attack. */
export const rangersAttackReminderId = 499;
/** Returns the reminder id for a boss's loot level, e.g. 40043 for level 3 of boss 4. */
export const getLevelReminderId = (id: string, level: number) => Number(`400${id}${level}`);
function parseLevelReminderId(reminderId: number) {
  const [, id = "", level = ""] = /^400(\d+)(\d)$/.exec(String(reminderId)) ?? [];
  return { id, level: Number(level) };
}

const commonReminderContent = {
  createChannel: (vibration) => getChannel("Manual loot", vibration),
  icon: "notification_loot",
  color: 0xff9e9e9e,
  discreetName: "L",
} satisfies Partial<ReminderContent>;

function getRangersAttackReminderContent(schedule: LootRangersSchedule): ReminderContent {
  return {
    ...commonReminderContent,
    eventName: "Loot Rangers",
    alarmText: "Loot Rangers",
    discreetTexts: { title: "LR", body: "" },
    title: "Loot Rangers attack!",
    ...getRangersAttackTexts(schedule, createFormatterForGivenTime(schedule.scheduledAttackAtMs).formatHour),
    checkedEvent: { name: "rangersAttack" },
  };
}

function getLootLevelReminderContent({ id, name }: LootModel, level: number): ReminderContent {
  return {
    ...commonReminderContent,
    eventName: `${name} loot level ${level}`,
    alarmText: `${name} level ${level}`,
    discreetTexts: { title: "L", body: `${name} - ${level}!` },
    title: `${name} loot`,
    body: `Approaching level ${level}!`,
    payload: `400-${id}`,
    checkedEvent: { name: "lootLevel", bossId: id, level },
  };
}

/** Creates the reminders for the bosses' loot levels and the next Loot Rangers attack. */
export function createLootReminders(lootData: LootDataSource): RemindersForEventKind {
  /**
   * Returns when the reminder's event happens, in epoch milliseconds; undefined if unknown at the moment, null if there
   * is no such event.
   */
  function getEventTime(subject: number): number | null | undefined {
    if (subject === rangersAttackReminderId) {
      const schedule = lootData.rangersSchedule;
      // An attack that has begun early has no time in the schedule, but its reminder stays.
      return !schedule || schedule.isUnscheduledAttackOngoing ? undefined : schedule.scheduledAttackAtMs || null;
    }
    const { id, level } = parseLevelReminderId(subject);
    const boss = lootData.getBoss(id);
    return boss && getLevelStartMs(boss.hospout, level);
  }
  /**
   * Returns how long before the event a reminder comes, in seconds. A reminder that is already set keeps its lead time.
   */
  function getLeadSeconds(subject: number, notificationType: NotificationType): number {
    const plannedReminder = reminders.plannedReminders.find(
      (one) => one.subject === subject && one.notificationType === notificationType,
    );
    return plannedReminder
      ? (plannedReminder.eventTime - plannedReminder.at) / 1000
      : getChosenLeadTimeOption(notificationType)[2];
  }
  const reminders: RemindersForEventKind = new RemindersForEventKind({
    purpose: "loot",
    getEventTime,
    getContent(subject) {
      if (subject === rangersAttackReminderId) return getRangersAttackReminderContent(lootData.rangersSchedule!);
      const { id, level } = parseLevelReminderId(subject);
      return getLootLevelReminderContent(lootData.getBoss(id)!, level);
    },
    getPreferredNotificationType: () => the("SettingsProvider").lootNotificationType,
    getSecondsAhead(subject, notificationType) {
      const leadSeconds = getLeadSeconds(subject, notificationType);
      if (notificationType !== "alarm") return leadSeconds;
      // Adds the event's seconds to the lead time, because alarms ring at full minutes.
      return Math.floor(leadSeconds / 60) * 60 + (((getEventTime(subject) ?? 0) / 1000) % 60);
    },
    hasExactTimes: true,
    getAlarmId(subject) {
      const { id, level } = parseLevelReminderId(subject);
      return subject === rangersAttackReminderId ? "loot_alarm_rangers" : `loot_alarm_${id}_${level}`;
    },
  });
  return reminders;
}
