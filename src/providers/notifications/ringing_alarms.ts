import { makeAutoObservable, observableRef } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { Alarm, ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const everySeconds = 2;
const sound = "alerts/slow_spring_board.wav";
const vibration = [0, 600, 300, 600];
/** So long after its moment an alarm is only a notification: nobody opens the app for it any more. */
const longestMs = 600_000;

/** The alarm that this notification stands for, as long as it is worth a noise. */
export const alarmOf = ({ rings, shownAt, lateMs }: ShownNotification): Alarm | undefined =>
  clock.since(shownAt - lateMs) < longestMs ? rings : undefined;
const purposeOf = (id: string) => `alarm ${id}`;

/** Alarms and timers that ring until the player stops them, also when the page loads anew or another device has the app. */
export class RingingAlarms {
  ringing: readonly Alarm[] = [];
  private _stopBeat: (() => void) | undefined;

  constructor() {
    makeAutoObservable<this, "_stopBeat">(this, { ringing: observableRef, _stopBeat: false }, { autoBind: true });
  }

  start() {
    platform().on("notification.shown", this._ring);
    platform().on("notification.gone", ({ purpose }) => this._remove((alarm) => purposeOf(alarm.id) === purpose));
    // From then on nothing here can stop them: another device has the app, or this one was signed out.
    find("PageLink")?.state.listen((state) => (state === "elsewhere" || state === "refused") && this._fallSilent());
    // Due while no page was there, or ringing in the one before.
    unawaited(async () => (await platform().notifications.shown()).forEach(this._ring), "alarm");
  }

  stop() {
    const stopped = this.ringing;
    this._remove(() => true);
    for (const { id } of stopped) unawaited(platform().notifications.cancel(purposeOf(id)), "alarm");
  }

  private _ring(notification: ShownNotification) {
    const alarm = alarmOf(notification);
    if (!alarm) return;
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
    const left = this.ringing.filter((alarm) => !isMeant(alarm));
    if (left.length === this.ringing.length) return;
    this.ringing = left;
    if (left.length === 0) this._fallSilent();
  }

  private _fallSilent() {
    this.ringing = [];
    this._stopBeat?.();
    this._stopBeat = undefined;
  }
}
