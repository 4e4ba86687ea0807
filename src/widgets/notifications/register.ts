import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";
import type { DeviceNotifications } from "../../platform/device_notifications.ts";
import type { DestinationOrigin } from "../../providers/notification_and_link_router.ts";
import { NotificationTray } from "../../providers/notifications/notification_tray.ts";
import { sendQueuedRemindersOnConnect } from "../../providers/notifications/reminder_queue.ts";
import { RingingAlarms } from "../../providers/notifications/ringing_alarms.ts";
import { MissedStockAlertsController } from "../../providers/notifications/stock_alerts.ts";
import type { AlarmPermissionDialogSettings } from "../../services/exact_alarms.ts";
import { cancelAllExceptRemindersSetByPlayer } from "../../services/notifications_of_other_players.ts";
import { unawaited } from "../../utils/unawaited.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    DeviceNotifications: DeviceNotifications;
    NotificationTray: NotificationTray;
    RingingAlarms: RingingAlarms;
    /** Shows the stock alerts that arrived while the app was closed or hidden. */
    MissedStockAlertsController: MissedStockAlertsController;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    /** Explains why the app needs the permission for exact alarms, and stores the user's answer in the settings. */
    AlarmPermissionsDialog: { settingsToStoreAnswerIn: AlarmPermissionDialogSettings };
    /** Lets the user reply in a chat. Open it with `ChatReplies.openReply`. */
    ChatReplyDialog: { channelUrl: string };
    /** Asks before an alert or link closes dialogs or pages in which the user has typed. */
    UnsavedTextDialog: { origin: DestinationOrigin };
    /** Shows ringing alarms and timers, until the user stops them. */
    RingingDialog: object;
    /** Shows stock alerts that arrived while the app was closed or hidden, one per line. */
    MissedStockAlertsDialog: { text: string };
  }
  interface DialogResults {
    /** Whether to open the alert or link. */
    UnsavedTextDialog: boolean;
  }
}

export const notificationsFeature = {
  pages: {
    AlarmPermissionsDialog: () => import("./alarm_permissions_dialog.tsx"),
    ChatReplyDialog: () => import("./chat_reply_dialog.tsx"),
    UnsavedTextDialog: () => import("./unsaved_text_dialog.tsx"),
    RingingDialog: () => import("./ringing_dialog.tsx"),
    MissedStockAlertsDialog: () => import("./stock_alerts_dialog.tsx"),
  },
  lazyProviderFactories: {
    NotificationTray: () => new NotificationTray(),
    RingingAlarms: () => new RingingAlarms(),
    MissedStockAlertsController: () => new MissedStockAlertsController(),
  },
  onAppStarted() {
    sendQueuedRemindersOnConnect();
    return showMissedStockAlertsAndDismissSeenNotifications();
  },
  onAppResumed: showMissedStockAlertsAndDismissSeenNotifications,
  async onDifferentPlayerSignedIn(id) {
    const { closeAllToasts } = await import("../common/toasts.tsx");
    // Toasts without a time limit, e.g. about a message that couldn't be sent, would otherwise stay for the new player.
    closeAllToasts();
    await cancelAllExceptRemindersSetByPlayer(id);
  },
} satisfies Feature;

/**
 * Shows stock alerts that arrived while the app was closed or hidden. Removes notifications that the user has already seen, if
 * that is enabled in the settings.
 */
async function showMissedStockAlertsAndDismissSeenNotifications() {
  unawaited(the("MissedStockAlertsController").showMissedAlerts(), "stock alerts");
  if (the("SettingsProvider").removeNotificationsOnLaunch)
    await the("NotificationTray").dismissSeenAndDeviceNotifications();
}
