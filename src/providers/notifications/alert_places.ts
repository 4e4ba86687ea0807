import { when } from "mobx";
import { find } from "../../config/registry.ts";
import type { DeviceNotices } from "../../platform/device_notices.ts";
import { platform } from "../../platform/platform.ts";
import type { NotificationType } from "../../services/exact_alarms.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** The browser's question may lie there unanswered. */
const patienceMs = 30_000;

/** Where an alert comes up with no page open. */
type Place = "device" | "computer" | "tray";
const waits = { device: "on this device", computer: "at your computer", tray: "in the app's tray" };

let asked: Promise<unknown> = Promise.resolve();
const explained = new WeakSet<DeviceNotices>();
const late = new Error("Where alerts arrive isn't known");
const tellLog = (error: unknown) => void log(errorText(error));

/** Call it first thing in the tap that sets an alert: a player who does so for the first time is asked to allow them. */
export function askForNotices() {
  asked = Promise.resolve(find("DeviceNotices")?.askOnce()).catch(tellLog);
}

/** Once they have answered that question, or let it lie. */
export const noticesAnswered = (): Promise<unknown> => inTime(asked, patienceMs, late).catch(tellLog);

async function findPlace(device: DeviceNotices | undefined): Promise<Place> {
  await asked;
  await device?.settled();
  const { key, atComputer } = await platform().webPush.ways();
  if (device?.state.value.is === "on" || key === null) return "device";
  return atComputer ? "computer" : "tray";
}

function textOf(kind: NotificationType, place: Place, device: DeviceNotices | undefined): string {
  if (kind !== "notification") return `Rings only while the app is open, else a notification ${waits[place]}`;
  if (place !== "tray") return `Arrives ${waits[place]}`;
  return device?.isOn ? "Arrives here only while the app is open" : "Arrives only in the app's tray";
}

let latest: { close(): void; helped: DeviceNotices | undefined; until: number } | undefined;

/** Of several in a row only the last one stays: together they would cover the next buttons. */
function tellInPlace(toast: ToastRequest, device?: DeviceNotices): () => void {
  const now = performance.now();
  if (latest && latest.until > now) {
    latest.close();
    // Nobody has had the time to take its help.
    if (latest.helped) explained.delete(latest.helped);
  }
  const action = device && helpOf(device);
  const close = showToast({ ...toast, action });
  latest = { close, helped: action && device, until: now + (toast.seconds ?? 3) * 1000 };
  return close;
}

/** What helps where alerts don't come to the device in the player's hand. Offered once. */
function helpOf(device: DeviceNotices): ToastRequest["action"] {
  if (explained.has(device)) return undefined;
  explained.add(device);
  if (device.state.value.is === "ask") return { text: "Allow here", run: () => unawaited(device.ask(), "permission") };
  return { text: "Why not here?", run: () => find("NotificationTray")?.open() };
}

/**
 * Says that an alert is set, and where it will reach the player. Nobody waits for it: they may first have to decide
 * whether this device may show any, and may have cancelled it by then. Returns how to take it back.
 */
export function tellAlertSet(kind: NotificationType, toast: ToastRequest, isStillSet = async () => true): () => void {
  let close: (() => void) | undefined;
  const tell = async () => {
    const device = find("DeviceNotices");
    const place = await inTime(findPlace(device), patienceMs, late).catch(tellLog);
    if (!(await isStillSet())) return;
    if (!place) close = tellInPlace(toast);
    else {
      const text = `${toast.text}\n${textOf(kind, place, device)}`;
      close = tellInPlace({ ...toast, text }, place === "device" ? undefined : device);
    }
  };
  unawaited(tell(), "toast");
  return () => close?.();
}

interface AlertSwitch {
  name: string;
  /** The local game has nobody who sends it. */
  needsCloud?: boolean;
  isOn(): boolean;
  /** Resolves to false where it didn't work, or where there is another thing to say of it. */
  change(on: boolean): Promise<unknown>;
}

let lastSet: { name: string; takeBack(): void } | undefined;

/** The player's tap on a switch: an alert that is on from now on says where it will arrive, the last one of several. */
export async function turnAlert({ name, needsCloud, isOn, change }: AlertSwitch, on: boolean): Promise<boolean> {
  if (on) askForNotices();
  else if (lastSet?.name === name) lastSet.takeBack();
  const isDone = (await change(on)) !== false;
  const isSent = !needsCloud || !platform().config.localCloud;
  if (isDone && on && isSent) {
    const toast = { text: `Alert set: ${name}`, color: toastColors.green, seconds: 5, about: "alert set" };
    lastSet = { name, takeBack: tellAlertSet("notification", toast, async () => isOn()) };
  }
  return isDone;
}

/** Warns that an alert can't arrive because its main switch is off. The warning closes once that is on. */
export function warnOfMainSwitch(mainSwitch: AlertSwitch, toast: ToastRequest) {
  const turnOn = () => unawaited(turnAlert(mainSwitch, true), `alerts: ${mainSwitch.name}`);
  const action = { text: "Activate", run: turnOn };
  const close = showToast({ ...toast, color: toastColors.orange, seconds: 8, action });
  void when(mainSwitch.isOn, close);
}
