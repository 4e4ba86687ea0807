import type { PushMessage } from "../platform/background.ts";
import type { Channel, Notification } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { chatChannelOf } from "./chat_notifications.ts";
import {
  type ChannelSubject,
  channelOf,
  getNotificationChannelsModifiers,
  type VibrationModifier,
} from "./notification_channels.ts";

type Data = PushMessage["data"];

const green = 0xff4caf50;
const red = 0xfff44336;
const blue = 0xff2196f3;
const pink = 0xffe91e63;
const grey = 0xff9e9e9e;
const orange400 = 0xffffa726;
const orange800 = 0xffef6c00;
const purple700 = 0xff7b1fa2;
const green700 = 0xff388e3c;

/** Icon, colour, and what a tap hands to the app's router: its texts are fixed letter for letter. */
type Look = [icon: string, color: number, payload: string | ((data: Data) => string)];

const looks: Partial<Record<ChannelSubject, Look>> = {
  "Alerts energy": ["notification_energy", green, "energy"],
  "Alerts nerve": ["notification_nerve", red, "nerve"],
  "Alerts life": ["notification_life", red, "life"],
  "Alerts travel": ["notification_travel", blue, "travel"],
  "Alerts restocks": ["notification_travel", blue, "restocks"],
  "Alerts abroad stay": ["notification_travel", blue, "abroadStay"],
  "Alerts hospital": ["notification_hospital", orange400, "hospital"],
  "Alerts drugs": ["notification_drugs", pink, "drugs"],
  "Alerts medical": ["notification_medical", pink, "medical"],
  "Alerts booster": ["notification_booster", pink, "booster"],
  "Alerts racing": ["notification_racing", orange800, "racing"],
  "Alerts messages": ["notification_messages", purple700, (data) => `zendraMessageId:${data.zendraMessageId || 0}`],
  "Alerts events": ["notification_events", purple700, "events"],
  "Alerts trades": ["notification_trades", green700, (data) => `zendraTradeId:${data.zendraTradeId || 0}`],
  "Alerts refills": ["notification_refills", blue, "refills"],
  "Alerts stocks": ["notification_stock_market", green, "stockMarket"],
  "Alerts assists": [
    "notification_assists",
    red,
    ({ assistId = "", body = "", bulkDetails = "" }) =>
      `assistId:${assistId}###assistDetails:${body}###bulkDetails:${bulkDetails}`,
  ],
  "Alerts loot": [
    "notification_loot",
    red,
    ({ assistId = "", bulkDetails = "" }) => `lootId:${assistId}###bulkDetails:${bulkDetails}`,
  ],
  "Alerts retals": [
    "notification_retals",
    red,
    ({ assistId = "", bulkDetails = "" }) => `retalId:${assistId}###retalsNumber:${bulkDetails}`,
  ],
  "Alerts test": ["notification_icon", grey, ""],
  "Alerts information": ["notification_icon", grey, ""],
  "Alerts forums": ["notification_forums", green, ({ bulkDetails = "" }) => `forums###${bulkDetails}`],
};

interface Appearance {
  channel: Channel;
  icon: string;
  color: number;
  payload: string;
}

/** How an alert looks and where its tap leads, by the subject that its channel's id names. */
export function appearanceOf(data: Data, vibration: VibrationModifier): Appearance {
  const channelId = data.sendbird == null ? (data.channelId ?? "") : "sendbird";
  for (const [subject, look] of Object.entries(looks) as [ChannelSubject, Look][]) {
    if (!channelId.includes(subject)) continue;
    const [icon, color, payload] = look;
    const text = typeof payload === "string" ? payload : payload(data);
    return { channel: channelOf(subject, vibration), icon, color, payload: text };
  }
  if (channelId.includes("sendbird")) {
    return { channel: chatChannelOf(vibration), icon: "notification_chat", color: green, payload: "sendbird" };
  }
  const name = ` ${vibration.name}`;
  const channel = { id: name, name, description: "", sound: true, vibration: vibration.pattern };
  return { channel, icon: "notification_icon", color: grey, payload: "" };
}

/** Raises the notification of a push that came while a page was open. */
export async function showNotificationBoth(data: Data, id: number, push?: string) {
  await platform().notifications.show(await notificationOf(data, id, push));
}

export const pushPurpose = "alert";

export async function notificationOf(data: Data, id: number, push?: string): Promise<Notification> {
  return {
    purpose: pushPurpose,
    id,
    push,
    title: data.title ?? "",
    body: data.body ?? "",
    priority: "max",
    ...appearanceOf(data, await getNotificationChannelsModifiers()),
  };
}
