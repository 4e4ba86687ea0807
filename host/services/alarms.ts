import {
  type Alarm,
  type Alarms,
  getAlarmNotificationPurpose,
  type NotificationChannel,
} from "../../src/platform/notifications.ts";
import type { HostContext } from "../context.ts";
import { updateIfChangeable } from "./background_work.ts";
import { getNotificationService } from "./notifications.ts";
import { getSchedule, requireFutureTime } from "./schedule.ts";

/** Milliseconds of alternating pauses and vibrations. */
const alarmVibrationPattern = [0, 600, 300, 600];

/**
 * Returns the channel for this combination of sound and vibration. Each has its own, as a channel's settings never
 * change.
 */
const getAlarmChannel = ({ silent, vibrate }: Alarm): NotificationChannel => {
  const id = `Alarms and timers${silent ? ", silent" : ""}${vibrate ? ", vibrating" : ""}`;
  return {
    id,
    name: id,
    description: "Alarms and timers that you set",
    importance: "max",
    sound: !silent,
    vibration: vibrate ? alarmVibrationPattern : [],
  };
};
const alarmTitles = { alarm: "Alarm", timer: "Timer" };

/** Manages alarms and timers by id, like a phone's clock app. Due ones are shown as notifications. */
export function createAlarmService(context: HostContext): Alarms {
  const schedule = getSchedule(context);
  const notificationService = getNotificationService(context);
  const showAlarm = async (alarm: Alarm, lateMs: number) => {
    const { id, kind, message, reminder } = alarm;
    const notification = {
      purpose: getAlarmNotificationPurpose(id),
      id: 0,
      title: alarmTitles[kind],
      body: message,
      icon: "notification_icon",
      reminder,
    };
    await notificationService.showWithLateness(
      { ...notification, channel: getAlarmChannel(alarm), rings: alarm },
      lateMs,
    );
  };
  schedule.setHandler("alarm", showAlarm, { updateBeforeDelivery: (alarm) => updateIfChangeable(context, alarm) });
  return {
    async setAlarm(alarm) {
      requireFutureTime(alarm.at);
      await schedule.setEntry("alarm", alarm.id, alarm.at, alarm);
    },
    async cancelAlarm(id) {
      await schedule.removeEntry("alarm", id);
      await notificationService.cancel(getAlarmNotificationPurpose(id));
    },
    getScheduledAlarms: async () => (await schedule.getWaitingEntriesOfKind<Alarm>("alarm")).map(({ what }) => what),
  };
}
