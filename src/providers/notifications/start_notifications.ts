import { provide, the } from "../../config/registry.ts";
import type { DeviceNotices } from "../../platform/device_notices.ts";
import { platform } from "../../platform/platform.ts";
import { setAlarmPermissionsDialog } from "../../services/exact_alarms.ts";
import { configureNotificationChannels, rebuildNotificationChannels } from "../../services/notification_channels.ts";
import { prefs } from "../../services/prefs.ts";
import { runFlags } from "../../utils/run_flags.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { signal } from "./alert_signals.ts";
import { PushIntake } from "./push_intake.ts";

/** Listens for all that may alert the player. Call it as soon as the platform is there, so that nothing is missed. */
export function listenForAlerts(device: DeviceNotices) {
  provide("DeviceNotices", () => device);
  device.connect(platform().webPush);
  platform().on("notification.shown", signal);
  platform().answer("alertsShownIn", async () =>
    device.pageIsHidden ? (device.isOn ? "notifications" : null) : "page",
  );
  platform().on("notification.gone", (one) => unawaited(device.close(one), "device notification"));
  const tray = the("NotificationTray");
  unawaited(tray.start(), "notification tray");
  device.onTap(tray.tapOutside);
  the("RingingAlarms").start();
  new PushIntake().start();
  setAlarmPermissionsDialog(async (settings) => {
    await the("Navigation").ask("AlarmPermissionsDialog", { settings });
  });
}

/** Part of every start. */
export async function setUpNotifications() {
  runFlags.exactAlarmsAllowed = (await platform().notifications.canScheduleExact()) ?? false;
  // From the first start on, pushes reach this device.
  unawaited(platform().push.token(), "push registration");
  if (runFlags.appUpdatedThisRun) await rebuildNotificationChannels(await prefs.getVibrationPattern());
  else await configureNotificationChannels();
}
