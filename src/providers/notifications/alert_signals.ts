import { find, the } from "../../config/registry.ts";
import type { DeviceNotices } from "../../platform/device_notices.ts";
import type { Hand } from "../../platform/hand.ts";
import { answerTo, asleepMs, type ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { toldBody } from "../../services/late_notice.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { showToast, type ToastRequest } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { alarmOf } from "./ringing_alarms.ts";

const standardSound = "alerts/slow_spring_board.wav";

/** Shows a toast for as long as it is needed and the browser blocks sound, which ends with the first tap on the page. */
export function showWhileSilenced(toast: ToastRequest, isNeeded = () => true) {
  const isSilenced = () => isNeeded() && !platform().hand.soundAllowed();
  if (!isSilenced()) return;
  const close = showToast(toast);
  const stopLooking = ticker.every(1, () => {
    if (isSilenced()) return;
    close();
    stopLooking();
  });
}

let hinted = false;

/** Browsers give a page no sound before its first tap. Said once. */
function hintAtSound(sound: string) {
  if (hinted) return;
  hinted = true;
  showWhileSilenced({
    text: "Your browser keeps alerts silent until you tap the page",
    seconds: 20,
    action: { text: "Tap for sound", run: () => platform().hand.play(sound) },
  });
}

/** Where the device shows none, the player may be in the game's pages, with neither bell nor tray in sight. */
function showBriefly(one: ShownNotification) {
  const { purpose, id, title, payload } = one;
  const open = () => unawaited(the("NotificationTray").tapOutside({ purpose, id }), "notification");
  showToast({
    title: `${title || "Zendra Kuvo"}\n`,
    text: toldBody(one),
    seconds: 6,
    // As in the tray, a newer one takes the place of the last.
    about: `notification ${purpose} ${id}`,
    action: payload ? { text: answerTo(one)?.title ?? "Open", run: open } : undefined,
  });
}

/** A page can't vibrate while it is hidden, and has no sound before the first tap; the device's notification can. */
export const isLeftToDevice = ({ isOn, pageIsHidden }: DeviceNotices, { soundAllowed, canVibrate }: Hand) =>
  isOn && (!soundAllowed() || (pageIsHidden && canVibrate()));

/** Lets the player see, hear and feel a new notification, as its channel wants it. */
export function signal(one: ShownNotification) {
  const { hand } = platform();
  const device = the("DeviceNotices");
  // The page slept when it came, and the player was told without it.
  if (device.state.value.is === "on" && clock.now() - one.shownAt > asleepMs) return;
  const { sound = true, vibration = [], importance } = one.channel;
  const isQuiet = importance === "min" || importance === "low";
  const file = sound === true ? standardSound : sound;
  const isLeft = isLeftToDevice(device, hand);
  if (device.isOn)
    unawaited(device.show({ ...one, body: toldBody(one) }, isQuiet || !file || !isLeft), "device notification");
  if (isQuiet || isLeft) return;
  // An alarm has its own dialog, and a lasting one is told of again and again.
  const isSeen = device.isOn || device.pageIsHidden || find("NotificationTray")?.isOpen;
  if (!isSeen && !one.ongoing && !alarmOf(one)) showBriefly(one);
  if (hand.canVibrate() && vibration.some((ms) => ms > 0)) hand.vibrate(vibration);
  if (!file) return;
  if (hand.soundAllowed()) hand.play(file);
  else hintAtSound(file);
}
