import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { channelOf, getNotificationChannelsModifiers } from "../../services/notification_channels.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isLeftToDevice } from "../notifications/alert_signals.ts";
import type { LevelLook } from "./watch_levels.ts";

type Ways = Record<"sound" | "vibration" | "notifications", boolean>;

/** Three times half a second. */
const pattern = [0, 500, 1000, 500, 1000, 500];

/** In every way that the player wants: an alarm may have to wake them. */
export function raiseAlarm({ sound, title }: NonNullable<LevelLook["alarm"]>, body: string, ways: Ways) {
  if (ways.sound) the("AudioController").play(sound);
  if (ways.vibration && platform().hand.canVibrate()) platform().hand.vibrate(pattern);
  if (ways.notifications) unawaited(showChainNotification(title, body, ways), "chain notification");
}

/** A newer one takes the place of the last. */
export async function showChainNotification(title: string, body: string, { sound, vibration }: Ways) {
  const usual = channelOf("Manual chain", await getNotificationChannelsModifiers());
  // The page makes its own noise, which the notification's would cut short. What it can't do is left to the notification.
  const isHeard = !isLeftToDevice(the("DeviceNotices"), platform().hand) || !(sound || vibration);
  const silent = { id: `${usual.id} silent`, name: `${usual.name} silent`, sound: false, vibration: [] };
  const channel = isHeard ? { ...usual, ...silent } : usual;
  await platform().notifications.show({
    purpose: "chain",
    id: 555,
    title,
    body,
    channel,
    icon: "notification_chain",
    color: 0xfff44336,
    priority: "high",
  });
}
