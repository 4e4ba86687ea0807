import { the } from "../../config/registry.ts";
import type { LootModel, LootSchedule } from "../../models/loot/loot_model.ts";
import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { type ReminderContent, Reminders } from "../../providers/notifications/reminders.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { getLevelStart } from "../../services/loot_levels.ts";
import { getChannel } from "../../services/notification_channels.ts";
import { leadOf } from "./lead_times.ts";

interface Known {
  boss(id: string): LootModel | undefined;
  /** Null: nobody knows. */
  schedule: LootSchedule | null;
}

/** The reminder of the attack that is planned. */
export const attackSubject = 499;
/** The reminder of one boss's level: 40043 for level 3 of boss 4. */
export const levelSubject = (id: string, level: number) => Number(`400${id}${level}`);
function levelOf(subject: number) {
  const [, id = "", level = ""] = /^400(\d+)(\d)$/.exec(String(subject)) ?? [];
  return { id, level: Number(level) };
}

/** "-" and "," part what a notification's payload holds. */
const escaped = (text: string) => text.replace(/[%,-]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);

const shared = {
  channel: (vibration) => getChannel("Manual loot", vibration),
  icon: "notification_loot",
  color: 0xff9e9e9e,
  shortName: "L",
} satisfies Partial<ReminderContent>;

function attackLook({ next, npcs }: LootSchedule): ReminderContent {
  const time = createTimeFormatter(next).formatHour;
  const names = npcs.map(({ name }) => name);
  return {
    ...shared,
    name: "Loot Rangers",
    message: "Loot Rangers",
    discreet: { title: "LR", body: "" },
    title: "Loot Rangers attack!",
    body: `Order: ${names.join(", ")}`,
    payload: ["499", npcs.map(({ id }) => id), names.map(escaped), escaped(time)].join("-"),
  };
}

function levelLook({ id, name }: LootModel, level: number): ReminderContent {
  return {
    ...shared,
    name: `${name} loot level ${level}`,
    message: `${name} level ${level}`,
    discreet: { title: "L", body: `${name} - ${level}!` },
    title: `${name} loot`,
    body: `Approaching level ${level}!`,
    payload: `400-${id}`,
  };
}

/** For each level of each boss, and for the planned attack. */
export function lootReminders(known: Known): Reminders {
  /** Who can't be read now is still out there. */
  function due(subject: number): number | null | undefined {
    if (subject === attackSubject) return known.schedule ? known.schedule.next || null : undefined;
    const { id, level } = levelOf(subject);
    const boss = known.boss(id);
    return boss && getLevelStart(boss.hospout, level);
  }
  /** What is set keeps the lead that it was set with. */
  function leadFor(subject: number, kind: NotificationType): number {
    const set = reminders.plannedReminders.find((one) => one.subject === subject && one.kind === kind);
    return set ? (set.due - set.at) / 1000 : leadOf(kind)[2];
  }
  const reminders: Reminders = new Reminders({
    purpose: "loot",
    getEventTime: due,
    getContent(subject) {
      if (subject === attackSubject) return attackLook(known.schedule!);
      const { id, level } = levelOf(subject);
      return levelLook(known.boss(id)!, level);
    },
    getPreferredKind: () => the("SettingsProvider").lootNotificationType,
    getSecondsAhead(subject, kind) {
      const lead = leadFor(subject, kind);
      if (kind !== "alarm") return lead;
      // An alarm rings on the minute.
      return Math.floor(lead / 60) * 60 + (((due(subject) ?? 0) / 1000) % 60);
    },
    isExact: true,
    getAlarmId(subject) {
      const { id, level } = levelOf(subject);
      return subject === attackSubject ? "loot_alarm_rangers" : `loot_alarm_${id}_${level}`;
    },
  });
  return reminders;
}
