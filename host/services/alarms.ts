import type { Alarm, Alarms, Channel } from "../../src/platform/notifications.ts";
import type { HostContext } from "../context.ts";
import { createNotifications } from "./notifications.ts";
import { mustBeAhead, scheduleOf } from "./schedule.ts";

const channel: Channel = {
  id: "Alarms and timers",
  name: "Alarms and timers",
  description: "Alarms that rang while the app was closed",
  importance: "max",
  sound: true,
};
const titles = { alarm: "Alarm", timer: "Timer" };
const purposeOf = (id: string) => `alarm ${id}`;

/** The phone's clock app: alarms and timers by id. */
export function createAlarms(context: HostContext): Alarms {
  const schedule = scheduleOf(context);
  const shade = createNotifications(context);
  schedule.handle<Alarm>("alarm", async (alarm, late) => {
    if (context.pageIsOpen()) return context.emit("alarm", alarm);
    const { id, kind, message } = alarm;
    await shade.post(
      { purpose: purposeOf(id), id: 0, title: titles[kind], body: message, channel, icon: "notification_icon" },
      late,
    );
  });
  return {
    async set(alarm) {
      mustBeAhead(alarm.at);
      await schedule.set("alarm", alarm.id, alarm.at, alarm);
    },
    async cancel(id) {
      await schedule.remove("alarm", id);
      await shade.cancel(purposeOf(id));
    },
    pending: async () => (await schedule.all<Alarm>("alarm")).map(({ what }) => what),
  };
}
