import { makeAutoObservable, observableRef } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { Alarm } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";

const everySeconds = 2;
const sound = "alerts/slow_spring_board.wav";
const vibration = [0, 600, 300, 600];
/** What rings now, for the next page. */
const key = "kuvo_ringing";
/** A page that is opened later than that is no longer for the alarm. */
const longestMs = 600_000;

/** Under it the host shows the alarm's notification, whose signal is the first ring. */
export const alarmPurpose = "alarm ";
const purposeOf = (id: string) => `${alarmPurpose}${id}`;

/** Alarms and timers that ring until the player stops them, also when the page loads anew or another device has the app. */
export class RingingAlarms {
  ringing: readonly Alarm[] = [];
  private _stopBeat: (() => void) | undefined;

  constructor() {
    makeAutoObservable<this, "_stopBeat">(this, { ringing: observableRef, _stopBeat: false }, { autoBind: true });
  }

  start() {
    platform().on("alarm", this._ring);
    platform().on("notification.gone", ({ purpose }) => this._remove((alarm) => purposeOf(alarm.id) === purpose));
    find("PageLink")?.state.listen((state) => state === "elsewhere" && this._fallSilent());
    unawaited(this._ringOn(), "alarm");
  }

  stop() {
    const stopped = this.ringing;
    this._remove(() => true);
    for (const { id } of stopped) unawaited(platform().notifications.cancel(purposeOf(id)), "alarm");
  }

  private _ring(alarm: Alarm) {
    this._set([...this.ringing.filter(({ id }) => id !== alarm.id), alarm]);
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
    this._set(left);
    if (left.length === 0) this._fallSilent();
  }

  private _set(ringing: readonly Alarm[]) {
    this.ringing = ringing;
    unawaited(platform().keyValue.set(key, JSON.stringify(ringing)), "alarm");
  }

  private _fallSilent() {
    this.ringing = [];
    this._stopBeat?.();
    this._stopBeat = undefined;
  }

  private async _ringOn() {
    const { keyValue, notifications } = platform();
    const [kept, shown] = await Promise.all([keyValue.get(key), notifications.shown()]);
    const alarms: Alarm[] = typeof kept === "string" ? JSON.parse(kept) : [];
    const isLeft = ({ id }: Alarm) =>
      shown.some(({ purpose, shownAt }) => purpose === purposeOf(id) && clock.since(shownAt) < longestMs);
    alarms.filter(isLeft).forEach(this._ring);
  }
}
