import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { chainNotificationPurpose } from "../../platform/shared_sounds.ts";
import { isHostConnected } from "../../services/is_host_connected.ts";
import { getChannel, getNotificationChannelsModifiers } from "../../services/notification_channels.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";
import { shouldLeaveSoundToDevice } from "../notifications/alert_signals.ts";
import type { AlertLevelColorsAndAlarm } from "./alert_level_signals.ts";

type EnabledAlarmSignals = Record<"sound" | "vibration" | "notifications", boolean>;

/** Three vibrations of 500 ms: pauses and vibrations in turn, in milliseconds. */
const alarmVibrationPattern = [0, 500, 1000, 500, 1000, 500];

/** Raises an alarm in every way that the user has enabled, as the alarm may have to wake them. */
export function raiseAlarm(
  { soundUrl, title }: NonNullable<AlertLevelColorsAndAlarm["alarmSoundAndTitle"]>,
  body: string,
  signals: EnabledAlarmSignals,
) {
  if (signals.sound) the("AudioController").play(soundUrl);
  if (signals.vibration && platform().clientDevice.canVibrate()) platform().clientDevice.vibrate(alarmVibrationPattern);
  if (!signals.notifications) return;
  // Without a connection, the notification would arrive after the reconnect, when its text is no longer true.
  if (isActiveClient() && !isHostConnected()) {
    const text = `${body}\nThis device has no connection.`;
    showToast({ title: `${title}\n`, text, seconds: 10, subject: chainNotificationPurpose });
  } else unawaited(showChainNotification(title, body, signals), "chain notification");
}

/** Shows the chain notification, which replaces the previous one. */
export async function showChainNotification(title: string, body: string, { sound, vibration }: EnabledAlarmSignals) {
  const baseChannel = getChannel("Manual chain", await getNotificationChannelsModifiers());
  // Silences the notification if the page can play the alarm's sound itself, which a notification's sound would cut
  // short.
  const isSilent =
    !shouldLeaveSoundToDevice(the("DeviceNotifications"), platform().clientDevice) || !(sound || vibration);
  const silentFields = {
    id: `${baseChannel.id} silent`,
    name: `${baseChannel.name} silent`,
    sound: false,
    vibration: [],
  };
  const channel = isSilent ? { ...baseChannel, ...silentFields } : baseChannel;
  await platform().notifications.show({
    purpose: chainNotificationPurpose,
    id: 555,
    title,
    body,
    channel,
    icon: "notification_chain",
    color: 0xfff44336,
    priority: "high",
  });
}
