import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { DeviceNotices } from "../../platform/device_notices.ts";
import { NotificationTray } from "../../providers/notifications/notification_tray.ts";
import { startSendingQueuedReminders } from "../../providers/notifications/reminder_queue.ts";
import { RingingAlarms } from "../../providers/notifications/ringing_alarms.ts";
import { StockAlerts } from "../../providers/notifications/stock_alerts.ts";
import { cancelAlertsOfOtherPlayers } from "../../services/alerts_of_other_players.ts";
import type { ExactAlarmSettings } from "../../services/exact_alarms.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface Known {
    DeviceNotices: DeviceNotices;
    NotificationTray: NotificationTray;
    RingingAlarms: RingingAlarms;
    StockAlerts: StockAlerts;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    AlarmPermissionsDialog: { settings: ExactAlarmSettings };
    /** Shows what rings, until the player stops it. */
    RingingDialog: object;
    /** Stock alerts that came while no page was open, one a line. */
    StockAlertsDialog: { text: string };
  }
}

export const notifications: Feature = {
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
    return showWhatCame();
  },
  onResumed: showWhatCame,
  async onAnotherPlayer(id) {
    const { dismissToasts } = await import("../common/toasts.tsx");
    // Some stay until they are closed, such as a message that didn't go out.
    dismissToasts();
    await cancelAlertsOfOtherPlayers(id);
  },
};

async function showWhatCame() {
  unawaited(the("StockAlerts").show(), "stock alerts");
  if (the("SettingsProvider").removeNotificationsOnLaunch) await the("NotificationTray").dismissSeen();
}
