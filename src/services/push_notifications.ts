/*
 * Turns the data of a push into a notification and shows it on the platform. The channel id in the
 * push is matched against a table of alert subjects, which supplies the icon, the colour and
 * either a fixed payload or a function that builds one from the data. Chat messages and unknown
 * channel ids are handled after the table. The current vibration modifier is fetched first,
 * because it decides which channel the notification uses.
 */
import type { PushMessage } from "../platform/background.ts";
import type { NotificationChannel } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { getNotificationChannelForChats } from "./chat_notifications.ts";
import {
  type ChannelSubject,
  getChannel,
  getNotificationChannelsModifiers,
  type VibrationModifier,
} from "./notification_channels.ts";

type PushData = PushMessage["data"];

const greenColor = 0xff4caf50;
const redColor = 0xfff44336;
const blueColor = 0xff2196f3;
const pinkColor = 0xffe91e63;
const greyColor = 0xff9e9e9e;
const lightOrangeColor = 0xffffa726;
const darkOrangeColor = 0xffef6c00;
const purpleColor = 0xff7b1fa2;
const darkGreenColor = 0xff388e3c;

/**
 * Icon, colour, and the payload that tells the app's router what a tap opens. The router depends on the exact payload
 * texts.
 */
type IconColorAndPayload = [icon: string, color: number, payload: string | ((data: PushData) => string)];

/**
 * A subject without an entry here gets the generic notification. Payload functions treat absent
 * data in two ways: `|| 0` also replaces an empty id, giving "zendraMessageId:0", whereas the `=
 * ""` defaults apply only to undefined and leave the field blank, as in "lootId:4###bulkDetails:".
 */
const notificationOptionsBySubject: Partial<Record<ChannelSubject, IconColorAndPayload>> = {
  "Alerts energy": ["notification_energy", greenColor, "energy"],
  "Alerts nerve": ["notification_nerve", redColor, "nerve"],
  "Alerts life": ["notification_life", redColor, "life"],
  "Alerts travel": ["notification_travel", blueColor, "travel"],
  "Alerts restocks": ["notification_travel", blueColor, "restocks"],
  "Alerts abroad stay": ["notification_travel", blueColor, "abroadStay"],
  "Alerts hospital": ["notification_hospital", lightOrangeColor, "hospital"],
  "Alerts drugs": ["notification_drugs", pinkColor, "drugs"],
  "Alerts medical": ["notification_medical", pinkColor, "medical"],
  "Alerts booster": ["notification_booster", pinkColor, "booster"],
  "Alerts racing": ["notification_racing", darkOrangeColor, "racing"],
  "Alerts messages": ["notification_messages", purpleColor, (data) => `zendraMessageId:${data.zendraMessageId || 0}`],
  "Alerts events": ["notification_events", purpleColor, "events"],
  "Alerts trades": ["notification_trades", darkGreenColor, (data) => `zendraTradeId:${data.zendraTradeId || 0}`],
  "Alerts refills": ["notification_refills", blueColor, "refills"],
  "Alerts stocks": ["notification_stock_market", greenColor, "stockMarket"],
  "Alerts assists": [
    "notification_assists",
    redColor,
    ({ assistId = "", body = "", bulkDetails = "" }) =>
      `assistId:${assistId}###assistDetails:${body}###bulkDetails:${bulkDetails}`,
  ],
  "Alerts loot": [
    "notification_loot",
    redColor,
    ({ assistId = "", bulkDetails = "" }) => `lootId:${assistId}###bulkDetails:${bulkDetails}`,
  ],
  "Alerts retals": [
    "notification_retals",
    redColor,
    ({ assistId = "", bulkDetails = "" }) => `retalId:${assistId}###retalsNumber:${bulkDetails}`,
  ],
  "Alerts test": ["notification_icon", greyColor, ""],
  "Alerts information": ["notification_icon", greyColor, ""],
  "Alerts forums": ["notification_forums", greenColor, ({ bulkDetails = "" }) => `forums###${bulkDetails}`],
};

interface PushAppearanceAndPayload {
  channel: NotificationChannel;
  icon: string;
  color: number;
  payload: string;
}

/** Returns the channel, icon, colour and payload for an alert or chat message, by the channel id in the push. */
export function getPushNotificationOptions(data: PushData, vibration: VibrationModifier): PushAppearanceAndPayload {
  // Any `sendbird` value other than null or undefined marks a chat message, even an empty one, and
  // overrides the channel id.
  const channelId = data.sendbird == null ? (data.channelId ?? "") : "sendbird";
  for (const [subject, iconColorPayload] of Object.entries(notificationOptionsBySubject) as [
    ChannelSubject,
    IconColorAndPayload,
  ][]) {
    // Looks for the subject inside the id, because the id may also carry modifiers: "Alerts travel
    // long s" contains "Alerts travel". The first match in table order wins, so a subject whose
    // text contains another one must come before it.
    if (!channelId.includes(subject)) continue;
    const [icon, color, payload] = iconColorPayload;
    const payloadText = typeof payload === "string" ? payload : payload(data);
    return { channel: getChannel(subject, vibration), icon, color, payload: payloadText };
  }
  // Also reached by a push without `sendbird` data whose channel id contains this word.
  if (channelId.includes("sendbird")) {
    return {
      channel: getNotificationChannelForChats(vibration),
      icon: "notification_chat",
      color: greenColor,
      payload: "sendbird",
    };
  }
  // No subject is known here, so the channel is named after the modifier alone. The leading space
  // stays in the id: the modifier "medium" gives " medium".
  const name = ` ${vibration.name}`;
  const channel = { id: name, name, description: "", sound: true, vibration: vibration.pattern };
  return { channel, icon: "notification_icon", color: greyColor, payload: "" };
}

export const alertNotificationPurpose = "alert";

/** Shows the notification for a push that arrived while the app was open. */
export async function showNotificationBoth(data: PushData, id: number, pushId?: string, delayInVisibleAppMs = 0) {
  // The modifier is awaited while the argument is built, so nothing is shown if fetching it fails.
  // The spread comes last and adds the channel, icon, colour and payload.
  await platform().notifications.show({
    purpose: alertNotificationPurpose,
    id,
    pushId,
    title: data.title ?? "",
    body: data.body ?? "",
    priority: "max",
    delayInVisibleAppMs,
    ...getPushNotificationOptions(data, await getNotificationChannelsModifiers()),
  });
}
