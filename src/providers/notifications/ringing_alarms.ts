import { makeAutoObservable, observableRef } from "mobx";
import type { Alarm, ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { showDialog } from "../navigation.ts";

const ringIntervalSeconds = 2;
const alarmSoundPath = "alerts/slow_spring_board.wav";
const ringVibration = [0, 600, 300, 600];
/** An alarm rings only within this time after it was due. Later it is only a notification. */
const maxRingDelayMs = 600_000;

/** Returns the alarm that a notification shows, or undefined if there is none or it was due too long ago to ring. */
export const findRecentAlarmInNotification = ({ rings, shownAt, lateMs }: ShownNotification): Alarm | undefined =>
  clock.getMsSince(shownAt - lateMs) < maxRingDelayMs ? rings : undefined;
const getAlarmNotificationPurpose = (id: string) => `alarm ${id}`;

/**
 * Alarms and timers that ring until the user stops them. They go on after a reload, and on another device that opens
 * the app.
 */
export class RingingAlarms {
  ringingAlarms: readonly Alarm[] = [];
  #stopRingTicker: (() => void) | undefined;

  constructor() {
    makeAutoObservable(this, { ringingAlarms: observableRef }, { autoBind: true });
  }

  listenForAlarms() {
    platform().on("notification.shown", this._startRingingIfAlarm);
    platform().on("notification.gone", ({ purpose }) =>
      this._removeAlarms((alarm) => getAlarmNotificationPurpose(alarm.id) === purpose),
    );
    // Also rings alarms that came due while no client was open, and those that rang before a reload.
    unawaited(
      async () => (await platform().notifications.getShownNotifications()).forEach(this._startRingingIfAlarm),
      "alarm",
    );
  }

  stopAllAlarms() {
    const stoppedAlarms = this.ringingAlarms;
    this._removeAlarms(() => true);
    for (const { id } of stoppedAlarms)
      unawaited(platform().notifications.cancel(getAlarmNotificationPurpose(id)), "alarm");
  }

  /** Rings the alarm that a notification shows, if any, and opens the dialog that stops it. */
  private _startRingingIfAlarm(notification: ShownNotification) {
    const alarm = findRecentAlarmInNotification(notification);
    if (!alarm) return;
    this.ringingAlarms = [...this.ringingAlarms.filter(({ id }) => id !== alarm.id), alarm];
    if (this.#stopRingTicker) return;
    this.#stopRingTicker = taskTicker.runEverySeconds(ringIntervalSeconds, this._ringOnce);
    showDialog("RingingDialog", {});
  }

  private _ringOnce() {
    const { clientDevice } = platform();
    if (this.ringingAlarms.some(({ vibrate }) => vibrate)) clientDevice.vibrate(ringVibration);
    if (this.ringingAlarms.some(({ silent }) => !silent)) clientDevice.playSound(alarmSoundPath);
  }

  private _removeAlarms(shouldRemove: (alarm: Alarm) => boolean) {
    const remainingAlarms = this.ringingAlarms.filter((alarm) => !shouldRemove(alarm));
    if (remainingAlarms.length === this.ringingAlarms.length) return;
    this.ringingAlarms = remainingAlarms;
    if (remainingAlarms.length === 0) this._stopRingingHere();
  }

  private _stopRingingHere() {
    this.ringingAlarms = [];
    this.#stopRingTicker?.();
    this.#stopRingTicker = undefined;
  }
}
