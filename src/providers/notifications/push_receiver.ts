import { the } from "../../config/registry.ts";
import type { PushMessage } from "../../platform/background.ts";
import { platform } from "../../platform/platform.ts";
import { readChatMessage } from "../../services/chat_notifications.ts";
import { createNotification, pushPurpose, showNotificationBoth } from "../../services/push_notifications.ts";
import { clock } from "../../utils/clock.ts";

const maxBurstGapMs = 2000;
const burstSpacingMs = 8000;
const minNotificationId = 900;
const maxNotificationId = 990;

/**
 * Shows push messages that arrive while a client is open as notifications. Drops repeated messages, and spreads out
 * bursts.
 */
export class PushReceiver {
  private _lastPush: { text: string; receivedAt: number } | undefined;
  private _burstLength = 0;
  private _lastId: number | undefined;
  /**
   * The highest notification id from before this client was loaded. The host is asked only once, so that simultaneous
   * messages get different ids.
   */
  private _lastIdBeforeLoad: Promise<number> | undefined;

  start() {
    platform().handleRequest("push", async (push, until) => {
      // The host has already shown this message, because the client was asleep.
      if (clock.now() >= until) return false;
      await this.handlePush(push);
      return true;
    });
  }

  /**
   * Resolves when the host has received the notification. If the client closes earlier, the host shows the message
   * itself.
   */
  async handlePush(push: PushMessage) {
    const { data, notification } = push;
    if (data.sendbird !== undefined) {
      const message = readChatMessage(push);
      if (message) await the("SendbirdController").onMessageReceived(message);
      return;
    }
    const { title = "", body = "" } = notification ?? {};
    // Messages sent by hand from the cloud's console have their text only in `notification`, and `data` holds unrelated
    // fields.
    const content = { title, body, ...data };
    // Compares title and body, because discreet alerts for energy and nerve both have the body "Full".
    const text = content.body ? `${content.title}\n${content.body}` : "";
    const lastPush = this._lastPush;
    const now = clock.now();
    this._lastPush = { text, receivedAt: now };
    // Test notifications are never dropped or delayed, because the user waits for them.
    const isTest = data.channelId?.includes("Alerts test");
    const isClose = !isTest && lastPush !== undefined && Math.abs(now - lastPush.receivedAt) < maxBurstGapMs;
    if (isClose && text !== "" && text === lastPush.text) return;
    const burst = isClose ? this._burstLength + 1 : 0;
    this._burstLength = burst;
    const id = await this._getNextId();
    if (burst === 0) {
      await showNotificationBoth(content, id, push.id);
      return;
    }
    // The host delays the notification, because the user may close the client before its time.
    const later = await createNotification(content, id, push.id);
    await platform().notifications.schedule({ ...later, at: now + burst * burstSpacingMs });
  }

  /**
   * Returns the next notification id. Continues after the ids from before a reload, so that new alerts don't replace
   * unread ones.
   */
  private async _getNextId() {
    this._lastIdBeforeLoad ??= this._loadLastId().catch((error) => {
      this._lastIdBeforeLoad = undefined;
      throw error;
    });
    const lastIdBeforeLoad = await this._lastIdBeforeLoad;
    const lastId = this._lastId ?? lastIdBeforeLoad;
    this._lastId = lastId >= maxNotificationId ? minNotificationId : lastId + 1;
    return this._lastId;
  }

  private async _loadLastId() {
    const { notifications } = platform();
    const knownNotifications = [...(await notifications.shown()), ...(await notifications.pending())];
    return knownNotifications.findLast(({ purpose }) => purpose === pushPurpose)?.id ?? minNotificationId;
  }
}
