import { ownProfileBasicFromJson } from "../models/profile/own_profile_basic.ts";
import type { PushMessage } from "../platform/background.ts";
import type { NotificationChannel } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { clock } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { log } from "../utils/log.ts";
import { getNotificationChannelsModifiers, type VibrationModifier } from "./notification_channels.ts";
import { prefs } from "./prefs.ts";

export interface ChatMessage {
  senderName: string;
  text: string;
  /** Address of the chat, as the chat service names it. */
  channelUrl: string;
  pushId?: string;
}

export const chatNotificationPurpose = "chat";
export const replyActionId = "sb_reply_action";
const greenColor = 0xff4caf50;

/**
 * The kinds of chat, each with a part of the chat's URL, the label in notifications, and a function that returns
 * whether the user has turned off notifications of this kind. The first match counts.
 */
const chatKindsByUrlPart: readonly (readonly [string, label: string, isExcluded?: () => Promise<boolean>])[] = [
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

/** Returns the notification channel for chat messages with the given vibration pattern. */
export const getNotificationChannelForChats = ({ name, pattern }: VibrationModifier): NotificationChannel => ({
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
  await platform().notifications.createChannels([
    getNotificationChannelForChats(await getNotificationChannelsModifiers()),
  ]);
}
export async function removeSendBirdNotificationsChannel() {
  await platform().notifications.deleteChannel(
    getNotificationChannelForChats(await getNotificationChannelsModifiers()).id,
  );
}

/** Reads the chat message from a push with the text "sender: message". Returns null for other pushes. */
export function parseChatMessage({ id, data: { sendbird, message } }: PushMessage): ChatMessage | null {
  if (sendbird === undefined || !message) return null;
  const [sender = "", ...textParts] = message.split(":");
  const channelUrl = readJsonObject(sendbird).object("channel").text("channel_url");
  return { senderName: sender.trim() || "Chat", text: textParts.join(":").trim(), channelUrl, pushId: id };
}

/** Returns the URL of the chat to which a reply is sent, from the notification's payload. Empty if there is none. */
export const getReplyChannelUrl = (payload = "{}") => readJsonObject(payload).text("channelUrl", "");

async function getUserPlayerName(): Promise<string> {
  try {
    return ownProfileBasicFromJson(await prefs.getOwnDetails()).name ?? "";
  } catch {
    return "";
  }
}

let lastNotificationIdTime = 0;
/** Returns a unique notification id. Two messages in the same millisecond would otherwise replace each other. */
function createNotificationIdFromTime(): number {
  const msAhead = lastNotificationIdTime - clock.now();
  lastNotificationIdTime = msAhead >= 0 && msAhead < 1000 ? lastNotificationIdTime + 1 : clock.now();
  return Number(`666${lastNotificationIdTime % 100_000}`);
}

/**
 * Shows a notification for a chat message, except for the user's own messages and for chats that the user has turned
 * off.
 */
export async function showSendbirdNotification({ senderName, text, channelUrl, pushId }: ChatMessage) {
  if (!(await prefs.getSendbirdNotificationsEnabled())) return;
  if (senderName.toLowerCase() === (await getUserPlayerName()).toLowerCase()) return;
  const [, chatLabel = "", isExcluded] = chatKindsByUrlPart.find(([part]) => channelUrl.includes(part)) ?? [];
  if (await isExcluded?.()) {
    log(`Filtered OUT ${chatLabel.slice(1, -1)} message: ${text}`);
    return;
  }
  await platform().notifications.show({
    purpose: chatNotificationPurpose,
    id: createNotificationIdFromTime(),
    pushId,
    title: chatLabel ? `${senderName} ${chatLabel}` : senderName,
    body: text,
    payload: writeJson({ channelUrl }),
    channel: getNotificationChannelForChats(await getNotificationChannelsModifiers()),
    icon: "notification_chat",
    color: greenColor,
    priority: "default",
    actions: [{ id: replyActionId, title: "Reply", inputLabel: "Type your reply", opensApp: true }],
  });
}
