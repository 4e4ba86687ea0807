import { provide, the } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { platform } from "../../platform/platform.ts";
import { setAlarmPermissionsDialog } from "../../services/exact_alarms.ts";
import { configureNotificationChannels, rebuildNotificationChannels } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { showNewNotification } from "./alert_signals.ts";
import { PushReceiver } from "./push_receiver.ts";

/**
 * Starts everything that receives pushes, shows notifications and rings alarms. Must be called as soon as the platform
 * interface is ready, so that no event is missed.
 */
export function startNotificationsAndAlarms(device: DeviceNotifications) {
  provide("DeviceNotifications", () => device);
  device.setHostPushService(platform().webPush);
  platform().on("notification.shown", showNewNotification);
  platform().setRequestHandler("getNotificationDisplayMode", async () =>
    device.isClientHidden ? (device.canShow ? "notifications" : null) : "page",
  );
  platform().on("notification.gone", (notification) => unawaited(device.close(notification), "device notification"));
  const tray = the("NotificationTray");
  unawaited(tray.start(), "notification tray");
  device.setTapHandler(tray.handleNotificationTap);
  the("RingingAlarms").listenForAlarms();
  new PushReceiver().startReceiving();
  setAlarmPermissionsDialog(async (settings) => {
    await the("Navigation").openDialog("AlarmPermissionsDialog", { settingsToStoreAnswerIn: settings });
  });
}

/** Sets up notification channels and push messages at every start of the app. */
export async function setUpChannelsAndPush() {
  currentRunInfo.exactAlarmsAllowed = (await platform().notifications.canScheduleExact()) ?? false;
  // Registers this device for push messages, from the first start on.
  unawaited(platform().push.getUserPushToken(), "push registration");
  if (currentRunInfo.appUpdatedThisRun) await rebuildNotificationChannels(await prefs.getVibrationPattern());
  else await configureNotificationChannels();
}
