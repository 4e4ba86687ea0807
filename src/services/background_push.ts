import type { PushMessage } from "../platform/background.ts";
import { platform } from "../platform/platform.ts";
import { errorText, log } from "../utils/log.ts";
import { chatMessageOf, showSendbirdNotification } from "./chat_notifications.ts";
import { prefs } from "./prefs.ts";

/** Texts of stock alerts that came while no page was open, until the app takes them over, at its start or its return. */
const pendingKey = "kuvo_pending_stock_updates";

/** Runs for every push that arrives with no page open: there are no providers and no controllers here. */
export async function messagingBackgroundHandler(push: PushMessage) {
  const { data, notification } = push;
  try {
    const message = chatMessageOf(push);
    if (message) await showSendbirdNotification(message);
  } catch (error) {
    log(`FCM sendbird alert error: ${errorText(error)}`);
  }
  try {
    if (!data.channelId?.includes("Alerts stocks") || !notification?.body) return;
    await platform().inbox.append(pendingKey, notification.body);
  } catch (error) {
    log(`FCM stock alert error: ${errorText(error)}`);
  }
}

/** With no page open, whoever pushes to the player hears of their next address. A page finds out by itself. */
export async function tellNewAddress(token: string) {
  const { cloud, chat } = platform();
  const user = await cloud.currentUser();
  const told = user && cloud.writeDocument("players", user.uid, { token, tokenErrors: 0 }, "update");
  await Promise.all([told, chat.movePush(token)]);
}

/** Moves the waiting texts to the setting that the app shows them from, one alert a line. */
export async function drainFcmInbox() {
  try {
    const { inbox } = platform();
    const pending = await inbox.get(pendingKey);
    if (!Array.isArray(pending) || pending.length === 0) return;
    await addStockTexts(pending);
    // Only now are they gone from the inbox, so a failure loses nothing. One may have come in the meantime.
    const taken = await inbox.take(pendingKey);
    if (Array.isArray(taken) && taken.length > pending.length) await addStockTexts(taken.slice(pending.length));
  } catch (error) {
    log(`Drain stock inbox error: ${errorText(error)}`);
  }
}

/** What still waits was told to a former player. */
export const forgetFcmInbox = () => platform().inbox.remove(pendingKey);

async function addStockTexts(texts: string[]) {
  const old = await prefs.getDataStockMarket();
  await prefs.setDataStockMarket([...(old === "" ? [] : [old]), ...texts].join("\n"));
}
