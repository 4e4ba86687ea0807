import { ControlError, toFieldsOrEmpty } from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { html } from "../site/html.ts";
import { drawButton } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface LocalGameState {
    chat: { said: ChatMessage[]; users: Record<string, ChatUserSettings> };
  }
}

export interface ChatMessage {
  id: number;
  channel: string;
  from: number;
  /** When the message was sent, in epoch seconds. */
  at: number;
  text: string;
}

/** A player's settings in the chat service, and the push tokens of their devices. */
export interface ChatUserSettings {
  tokens: string[];
  /** When to send pushes, such as "off" for never, by channel. "" is the setting for all channels. */
  push: Record<string, string>;
  /** Do-not-disturb settings, with the chat service's field names. */
  quiet: { [name: string]: boolean | number | string };
}

const maxMessagesInAllChannels = 200;

/** Returns the channels that a player belongs to. */
export function getChatChannels({ faction, company }: Player): string[] {
  return [
    ...(faction ? [`faction-${faction}`] : []),
    ...(company ? [`company-${company}`] : []),
    // Adds the channel of the elimination team, which all players with a faction share.
    ...(faction ? ["elimination-lanterns"] : []),
  ];
}

/** Returns the player's chat settings, and creates them if they are missing. */
export const getChatUserSettings = ({ state: { chat } }: World, { id }: Player): ChatUserSettings => {
  chat.users[id] ??= { tokens: [], push: {}, quiet: {} };
  return chat.users[id];
};

export function sendChatMessage(world: World, from: Player, channel: string, text: string): ChatMessage {
  const chatMessage = { id: world.createId(), channel, from: from.id, at: world.nowSeconds(), text };
  const { chat } = world.state;
  chat.said = [...chat.said, chatMessage].slice(-maxMessagesInAllChannels);
  world.onChatMessage?.(chatMessage);
  return chatMessage;
}

const getChannelName = (channel: string) => channel.replace(/-.*/, "").replace(/^./, (first) => first.toUpperCase());

export const chatSubject: Subject = {
  initialLocalGameValueGetters: {
    chat: (_, world) => {
      const { odette, ines } = getNamedPlayersAndRivals(world);
      const channel = `faction-${odette.faction}`;
      const createChatMessage = (from: Player, text: string) => ({
        id: world.createId(),
        channel,
        from: from.id,
        at: world.nowSeconds(),
        text,
      });
      return {
        said: [createChatMessage(ines, "Chain at eight?"), createChatMessage(odette, "I'll bring tea.")],
        users: {},
      };
    },
  },
  pages: [
    {
      path: "chat.php",
      title: "Chat",
      draw: ({ world, player }) =>
        html`${getChatChannels(player).map(
          (channel) => html`<h5>${getChannelName(channel)}</h5>
${world.state.chat.said
  .filter((line) => line.channel === channel)
  .slice(-20)
  .map(({ from, text }) => html`<p><b>${world.getPlayer(from)?.name ?? "Somebody"}</b>: ${text}</p>`)}
<form method="post"><input name="text" aria-label="${getChannelName(channel)} message" required>${drawButton("Say", "channel", channel)}</form>`,
        )}`,
      handleForm({ world, player }, sentForm) {
        const channel = sentForm.get("channel") ?? "";
        if (!getChatChannels(player).includes(channel)) return "You aren't in this chat.";
        sendChatMessage(world, player, channel, sentForm.get("text") ?? "");
        return "Said.";
      },
    },
  ],
  playerPropertySetters: {
    /** Sends a message from this player: `{ in, text }`, with "faction", "company" or "elimination" as channel. */
    says(world, player, value) {
      const { in: channelKind = "faction", text = "" } = toFieldsOrEmpty(value);
      const channel = getChatChannels(player).find((one) => one.startsWith(`${channelKind}-`));
      if (!channel) throw new ControlError("They aren't in such a chat");
      sendChatMessage(world, player, channel, String(text));
    },
  },
};
