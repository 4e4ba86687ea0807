import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { Alarm } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const everySeconds = 2;
const sound = "alerts/slow_spring_board.wav";
const vibration = [0, 600, 300, 600];

/** Under it the host shows the alarm's notification, whose signal is the first ring. */
export const alarmPurpose = "alarm ";
const purposeOf = (id: string) => `${alarmPurpose}${id}`;

/** Alarms and timers that ring until the player stops them. */
export class RingingAlarms {
  ringing: readonly Alarm[] = [];
  private _stopBeat: (() => void) | undefined;

  constructor() {
    makeAutoObservable<this, "_stopBeat">(this, { ringing: observableRef, _stopBeat: false }, { autoBind: true });
  }

  start() {
    platform().on("alarm", this._ring);
    platform().on("notification.gone", ({ purpose }) => this._remove((alarm) => purposeOf(alarm.id) === purpose));
  }

  stop() {
    const stopped = this.ringing;
    this._remove(() => true);
    for (const { id } of stopped) unawaited(platform().notifications.cancel(purposeOf(id)), "alarm");
  }

  private _ring(alarm: Alarm) {
    this.ringing = [...this.ringing.filter(({ id }) => id !== alarm.id), alarm];
    if (this._stopBeat) return;
    this._stopBeat = ticker.every(everySeconds, this._beat);
    unawaited(the("Navigation").ask("RingingDialog", {}), "alarm");
  }

  private _beat() {
    const { hand } = platform();
    if (this.ringing.some(({ vibrate }) => vibrate)) hand.vibrate(vibration);
    if (this.ringing.some(({ silent }) => !silent)) hand.play(sound);
  }

  private _remove(isMeant: (alarm: Alarm) => boolean) {
    this.ringing = this.ringing.filter((alarm) => !isMeant(alarm));
    if (this.ringing.length > 0) return;
    this._stopBeat?.();
    this._stopBeat = undefined;
  }
}
