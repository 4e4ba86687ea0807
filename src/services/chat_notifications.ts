import { ownProfileBasicFromJson } from "../models/profile/own_profile_basic.ts";
import type { PushMessage } from "../platform/background.ts";
import type { Channel } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { clock } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { log } from "../utils/log.ts";
import { getNotificationChannelsModifiers, type VibrationModifier } from "./notification_channels.ts";
import { prefs } from "./prefs.ts";

export interface ChatMessage {
  sender: string;
  text: string;
  channelUrl: string;
  push?: string;
}

export const chatPurpose = "chat";
export const replyAction = "sb_reply_action";
const green = 0xff4caf50;

/** What a chat's address holds, and how its messages are marked. The first that fits counts. */
const chats: readonly (readonly [string, label: string, isExcluded?: () => Promise<boolean>])[] = [
  ["private-", ""],
  ["faction-", "(faction)", prefs.getSendbirdExcludeFactionMessages],
  ["company-", "(company)", prefs.getSendbirdExcludeCompanyMessages],
  ["elimination-", "(elimination)", prefs.getSendbirdExcludeEliminationMessages],
  ["public_global", "(global)"],
  ["public_trade", "(trade)"],
  ["public_competition", "(competition)"],
  ["public_jail", "(jail)"],
  ["public_hospital", "(hospital)"],
  ["public_travelling", "(travel)"],
];

/** The chat's channel for one vibration; it comes and goes with the chat's own pushes. */
export const chatChannelOf = ({ name, pattern }: VibrationModifier): Channel => ({
  id: `Zendra chat ${name} s`,
  name: `Zendra chat ${name} s`,
  description: "Zendra chat notifications",
  group: "sendbird",
  importance: "max",
  sound: "alerts/keyboard.wav",
  vibration: pattern,
  lightColor: 0xffff0000,
  badge: true,
  bypassDnd: false,
});

export async function createSendBirdNotificationsChannel() {
  await platform().notifications.createChannels([chatChannelOf(await getNotificationChannelsModifiers())]);
}
export async function removeSendBirdNotificationsChannel() {
  await platform().notifications.deleteChannel(chatChannelOf(await getNotificationChannelsModifiers()).id);
}

/** The chat message that a push brings: "sender: text". Null: it brings none. */
export function chatMessageOf({ id, data: { sendbird, message } }: PushMessage): ChatMessage | null {
  if (sendbird === undefined || !message) return null;
  const [sender = "", ...rest] = message.split(":");
  const channelUrl = readJsonObject(sendbird).object("channel").text("channel_url");
  return { sender: sender.trim() || "Chat", text: rest.join(":").trim(), channelUrl, push: id };
}

/** Where an answer to the notification with this payload goes. */
export const chatOfPayload = (payload = "{}") => readJsonObject(payload).text("channelUrl", "");

async function ownName(): Promise<string> {
  try {
    return ownProfileBasicFromJson(await prefs.getOwnDetails()).name ?? "";
  } catch {
    return "";
  }
}

let lastMoment = 0;
/** Messages of the same moment get numbers of their own, so that none replaces the other. */
function nextNumber(): number {
  const ahead = lastMoment - clock.now();
  lastMoment = ahead >= 0 && ahead < 1000 ? lastMoment + 1 : clock.now();
  return Number(`666${lastMoment % 100_000}`);
}

/** Tells the player of a chat message, unless it is their own or they don't want to hear of that chat. */
export async function showSendbirdNotification({ sender, text, channelUrl, push }: ChatMessage) {
  if (!(await prefs.getSendbirdNotificationsEnabled())) return;
  if (sender.toLowerCase() === (await ownName()).toLowerCase()) return;
  const [, label = "", isExcluded] = chats.find(([part]) => channelUrl.includes(part)) ?? [];
  if (await isExcluded?.()) {
    log(`Filtered OUT ${label.slice(1, -1)} message: ${text}`);
    return;
  }
  await platform().notifications.show({
    purpose: chatPurpose,
    id: nextNumber(),
    push,
    title: label ? `${sender} ${label}` : sender,
    body: text,
    payload: writeJson({ channelUrl }),
    channel: chatChannelOf(await getNotificationChannelsModifiers()),
    icon: "notification_chat",
    color: green,
    priority: "default",
    actions: [{ id: replyAction, title: "Reply", inputLabel: "Type your reply", opensApp: true }],
  });
}
