import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import { NotificationTray } from "../../providers/notifications/notification_tray.ts";
import { startSendingQueuedReminders } from "../../providers/notifications/reminder_queue.ts";
import { RingingAlarms } from "../../providers/notifications/ringing_alarms.ts";
import { StockAlerts } from "../../providers/notifications/stock_alerts.ts";
import { cancelAlertsOfOtherPlayers } from "../../services/alerts_of_other_players.ts";
import type { ExactAlarmSettings } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    DeviceNotifications: DeviceNotifications;
    NotificationTray: NotificationTray;
    RingingAlarms: RingingAlarms;
    StockAlerts: StockAlerts;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    AlarmPermissionsDialog: { settings: ExactAlarmSettings };
    /** Shows ringing alarms and timers, until the user stops them. */
    RingingDialog: object;
    /** Shows stock alerts that arrived while the app was closed, one per line. */
    StockAlertsDialog: { text: string };
  }
}

export const notificationsFeature: Feature = {
  pages: {
    AlarmPermissionsDialog: () => import("./alarm_permissions_dialog.tsx"),
    RingingDialog: () => import("./ringing_dialog.tsx"),
    StockAlertsDialog: () => import("./stock_alerts_dialog.tsx"),
  },
  providers: {
    NotificationTray: () => new NotificationTray(),
    RingingAlarms: () => new RingingAlarms(),
    StockAlerts: () => new StockAlerts(),
  },
  onStarted() {
    startSendingQueuedReminders();
    return updateNotificationsOnReturn();
  },
  onResumed: updateNotificationsOnReturn,
  async onDifferentPlayerSignedIn(id) {
    const { closeAllToasts } = await import("../common/toasts.tsx");
    // Removes toasts without a time limit, such as one about a message that couldn't be sent.
    closeAllToasts();
    await cancelAlertsOfOtherPlayers(id);
  },
};

/**
 * Shows stock alerts that arrived while the app was closed, and removes notifications that the user has seen if the
 * settings say so.
 */
async function updateNotificationsOnReturn() {
  unawaited(the("StockAlerts").showAlerts(), "stock alerts");
  if (the("SettingsProvider").removeNotificationsOnLaunch) await the("NotificationTray").dismissSeen();
}
