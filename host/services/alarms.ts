import type { Alarm, Alarms, Channel } from "../../src/platform/notifications.ts";
import type { HostContext } from "../context.ts";
import { getNotificationTray } from "./notifications.ts";
import { getSchedule, requireFutureTime } from "./schedule.ts";

const vibration = [0, 600, 300, 600];

/**
 * Returns the channel for this combination of sound and vibration. Each has its own, as a channel's settings never
 * change.
 */
const getAlarmChannel = ({ silent, vibrate }: Alarm): Channel => {
  const id = `Alarms and timers${silent ? ", silent" : ""}${vibrate ? ", vibrating" : ""}`;
  return {
    id,
    name: id,
    description: "Alarms and timers that you set",
    importance: "max",
    sound: !silent,
    vibration: vibrate ? vibration : [],
  };
};
const titles = { alarm: "Alarm", timer: "Timer" };
const getPurpose = (id: string) => `alarm ${id}`;

/** Manages alarms and timers by id, like a phone's clock app. Due ones are shown as notifications. */
export function createAlarms(context: HostContext): Alarms {
  const schedule = getSchedule(context);
  const tray = getNotificationTray(context);
  schedule.setHandler<Alarm>("alarm", async (alarm, lateMs) => {
    const { id, kind, message, reminder } = alarm;
    const notification = {
      purpose: getPurpose(id),
      id: 0,
      title: titles[kind],
      body: message,
      icon: "notification_icon",
      reminder,
    };
    await tray.post({ ...notification, channel: getAlarmChannel(alarm), rings: alarm }, lateMs);
  });
  return {
    async set(alarm) {
      requireFutureTime(alarm.at);
      await schedule.set("alarm", alarm.id, alarm.at, alarm);
    },
    async cancel(id) {
      await schedule.remove("alarm", id);
      await tray.cancel(getPurpose(id));
    },
    pending: async () => (await schedule.all<Alarm>("alarm")).map(({ what }) => what),
  };
}
