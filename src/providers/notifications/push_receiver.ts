import { find, the } from "../../config/registry.ts";
import type { PushMessage } from "../../platform/background.ts";
import { platform } from "../../platform/platform.ts";
import { keepStockAlertUntilReturn } from "../../services/background_push.ts";
import { parseChatMessage } from "../../services/chat_notifications.ts";
import { alertNotificationPurpose, showNotificationBoth } from "../../services/push_notifications.ts";
import { clock } from "../../utils/clock.ts";

/** A message belongs to a burst if it arrives within this time after the previous one. */
const maxBurstGapMs = 2000;
/** Time between two notifications of a burst while the app is visible. */
const burstSpacingMs = 8000;
const minNotificationId = 900;
const maxNotificationId = 990;

/**
 * Shows push messages that arrive while a client is open as notifications, and passes chat messages to the chat. Drops
 * repeated messages. While the app is visible, spreads out bursts on its device, as each notification covers the
 * previous one.
 */
export class PushReceiver {
  private _lastPushTextAndTime: { text: string; receivedAt: number } | undefined;
  /** Index of the latest message in its burst. 0 for the first message, which is shown at once. */
  private _messageIndexInBurst = 0;
  private _lastNotificationId: number | undefined;
  /**
   * The notification id that was used last before this client was loaded, from the notifications in the host. The host
   * is asked only once, so that simultaneous messages get different ids.
   */
  private _notificationIdBeforeReloadPromise: Promise<number> | undefined;

  startReceiving() {
    platform().setRequestHandler("handlePush", async (push, expiresAt) => {
      // Ignores a message that the host has already shown because the client was asleep.
      if (clock.now() >= expiresAt) return false;
      await this.handlePush(push);
      return true;
    });
  }

  /**
   * Shows a push message. Resolves when the host has received the notification. If the client closes earlier, the host
   * shows the message itself.
   */
  async handlePush(push: PushMessage) {
    const { data, notification } = push;
    if (data.sendbird !== undefined) {
      const message = parseChatMessage(push);
      if (message) await the("SendbirdController").onMessageReceived(message);
      return;
    }
    const { title = "", body = "" } = notification ?? {};
    // Takes the text from `notification` if `data` has none, as in messages sent by hand from the cloud's console.
    const content = { title, body, ...data };
    // Compares title and body, because discreet alerts for energy and nerve both have the body "Full".
    const messageText = content.body ? `${content.title}\n${content.body}` : "";
    const lastPush = this._lastPushTextAndTime;
    const now = clock.now();
    this._lastPushTextAndTime = { text: messageText, receivedAt: now };
    // Test notifications are never dropped or delayed, because the user waits for them.
    const isTestNotification = data.channelId?.includes("Alerts test");
    const isPartOfBurst =
      !isTestNotification && lastPush !== undefined && Math.abs(now - lastPush.receivedAt) < maxBurstGapMs;
    if (isPartOfBurst && messageText !== "" && messageText === lastPush.text) return;
    const isClientHidden = find("DeviceNotifications")?.isClientHidden ?? false;
    const burstIndex = isPartOfBurst && !isClientHidden ? this._messageIndexInBurst + 1 : 0;
    this._messageIndexInBurst = burstIndex;
    if (isClientHidden) await keepStockAlertUntilReturn(push);
    await showNotificationBoth(content, await this._getNextNotificationId(), push.id, burstIndex * burstSpacingMs);
  }

  /**
   * Returns the next notification id. Continues after the ids from before a reload, so that new alerts don't replace
   * unread ones.
   */
  private async _getNextNotificationId() {
    this._notificationIdBeforeReloadPromise ??= this._fetchLastAlertNotificationId().catch((error) => {
      this._notificationIdBeforeReloadPromise = undefined;
      throw error;
    });
    const lastIdBeforeReload = await this._notificationIdBeforeReloadPromise;
    const lastNotificationId = this._lastNotificationId ?? lastIdBeforeReload;
    this._lastNotificationId = lastNotificationId >= maxNotificationId ? minNotificationId : lastNotificationId + 1;
    return this._lastNotificationId;
  }

  private async _fetchLastAlertNotificationId() {
    const shownNotifications = await platform().notifications.getShownNotifications();
    return shownNotifications.findLast(({ purpose }) => purpose === alertNotificationPurpose)?.id ?? minNotificationId;
  }
}
