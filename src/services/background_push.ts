import type { PushMessage } from "../platform/background.ts";
import { platform } from "../platform/platform.ts";
import { errorText, log } from "../utils/log.ts";
import { parseChatMessage, showSendbirdNotification } from "./chat_notifications.ts";
import { prefs } from "./prefs.ts";

/**
 * Key of the stock alert texts that arrived while the app was closed or hidden. The app takes them over when the user
 * returns.
 */
const pendingStockAlertsKey = "kuvo_pending_stock_updates";

/**
 * Handles a push that arrives while the app is closed: shows a chat message, or keeps a stock alert for the next start.
 * Providers and controllers aren't available here.
 */
export async function messagingBackgroundHandler(push: PushMessage) {
  try {
    const message = parseChatMessage(push);
    if (message) await showSendbirdNotification(message);
  } catch (error) {
    log(`FCM sendbird alert error: ${errorText(error)}`);
  }
  await keepStockAlertUntilReturn(push);
}

/** Stores the text of a stock alert that the user can't see yet. Ignores all other pushes. */
export async function keepStockAlertUntilReturn({ data, notification }: PushMessage) {
  try {
    if (!data.channelId?.includes("Alerts stocks") || !notification?.body) return;
    await platform().pushInbox.appendToList(pendingStockAlertsKey, notification.body);
  } catch (error) {
    log(`FCM stock alert error: ${errorText(error)}`);
  }
}

/**
 * Sends the device's new push token to the alert server and the chat service while the app is closed. An open client
 * does this itself.
 */
export async function sendPushTokenToCloudAndChat(token: string) {
  const { cloud, chat } = platform();
  const user = await cloud.getCurrentUser();
  const documentWrite = user && cloud.writeDocument("players", user.uid, { token, tokenErrors: 0 }, "update");
  await Promise.all([documentWrite, chat.replacePushToken(token)]);
}

/**
 * Moves stock alerts that arrived while the app was closed or hidden into the setting that the app shows, one alert per
 * line.
 */
export async function drainFcmInbox() {
  try {
    const { pushInbox } = platform();
    const pendingAlerts = await pushInbox.get(pendingStockAlertsKey);
    if (!Array.isArray(pendingAlerts) || pendingAlerts.length === 0) return;
    await appendReceivedStockAlerts(pendingAlerts);
    // Empties the inbox only after the texts are stored, so that an error loses nothing. Another alert may have arrived
    // in the meantime.
    const takenAlertTexts = await pushInbox.take(pendingStockAlertsKey);
    if (Array.isArray(takenAlertTexts) && takenAlertTexts.length > pendingAlerts.length)
      await appendReceivedStockAlerts(takenAlertTexts.slice(pendingAlerts.length));
  } catch (error) {
    log(`Drain stock inbox error: ${errorText(error)}`);
  }
}

/** Deletes the stock alerts that arrived while the app was closed. They belong to a previous player. */
export const deletePendingStockAlerts = () => platform().pushInbox.remove(pendingStockAlertsKey);

/** Appends the texts to the setting with the stock alerts. */
async function appendReceivedStockAlerts(texts: string[]) {
  const storedTexts = await prefs.getDataStockMarket();
  await prefs.setDataStockMarket([...(storedTexts === "" ? [] : [storedTexts]), ...texts].join("\n"));
}
