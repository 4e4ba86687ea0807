import { makeAutoObservable, observableRef } from "mobx";
import { type Alarm, getAlarmNotificationPurpose, type ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";
import { showDialog } from "../navigation.ts";

const ringIntervalSeconds = 2;
const alarmSoundPath = "alerts/slow_spring_board.wav";
const ringVibration = [0, 600, 300, 600];
/** An alarm rings only within this time after it was due. Later it is only a notification. */
const maxRingDelayMs = 600_000;

/** Returns the alarm that a notification shows, or undefined if there is none or it was due too long ago to ring. */
export const findRecentAlarmInNotification = ({ rings, shownAt, lateMs }: ShownNotification): Alarm | undefined =>
  clock.getMsSince(shownAt - lateMs) < maxRingDelayMs ? rings : undefined;

/**
 * Alarms and timers that ring until the user stops them, also after a reload. They ring in every open client, and stop
 * in all of them.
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
    platform().on("sounds", ({ alarms }) => {
      this._removeAlarms(({ id }) => !alarms.some(({ rings }) => rings?.id === id));
      alarms.forEach(this._startRingingIfAlarm);
    });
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
    this.#stopRingTicker = taskTicker.runEverySeconds(ringIntervalSeconds, this._ringOnce, {
      runsInWaitingClient: true,
    });
    // A waiting client has a notice above all dialogs, which also names the alarm.
    if (isActiveClient()) showDialog("RingingDialog", {});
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
