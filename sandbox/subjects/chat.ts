import { castOf } from "../cast.ts";
import { ControlError, fields } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { button } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface State {
    chat: { said: ChatLine[]; users: Record<string, ChatUser> };
  }
}

export interface ChatLine {
  id: number;
  channel: string;
  from: number;
  at: number;
  text: string;
}

/** What the chat service knows of a player: where their pushes go, and which they want. */
export interface ChatUser {
  tokens: string[];
  /** By the chat's address; "": in general. */
  push: Record<string, string>;
  quiet: { [name: string]: boolean | number | string };
}

const mostLines = 200;

/** The chats that a player is in, by their addresses. */
export function chatsOf({ faction, company }: Player): string[] {
  return [
    ...(faction ? [`faction-${faction}`] : []),
    ...(company ? [`company-${company}`] : []),
    // All who are in a faction run for the same team.
    ...(faction ? ["elimination-lanterns"] : []),
  ];
}

export const chatUserOf = ({ state: { chat } }: World, { id }: Player): ChatUser => {
  chat.users[id] ??= { tokens: [], push: {}, quiet: {} };
  return chat.users[id];
};

export function say(world: World, from: Player, channel: string, text: string): ChatLine {
  const line = { id: world.newId(), channel, from: from.id, at: world.now(), text };
  const { chat } = world.state;
  chat.said = [...chat.said, line].slice(-mostLines);
  world.onSaid?.(line);
  return line;
}

const nameOf = (channel: string) => channel.replace(/-.*/, "").replace(/^./, (first) => first.toUpperCase());

export const chat: Subject = {
  state: {
    chat: (_, world) => {
      const { odette, ines } = castOf(world);
      const channel = `faction-${odette.faction}`;
      const line = (from: Player, text: string) => ({
        id: world.newId(),
        channel,
        from: from.id,
        at: world.now(),
        text,
      });
      return { said: [line(ines, "Chain at eight?"), line(odette, "I'll bring tea.")], users: {} };
    },
  },
  pages: [
    {
      path: "chat.php",
      title: "Chat",
      draw: ({ world, player }) =>
        html`${chatsOf(player).map(
          (channel) => html`<h5>${nameOf(channel)}</h5>
${world.state.chat.said
  .filter((line) => line.channel === channel)
  .slice(-20)
  .map(({ from, text }) => html`<p><b>${world.player(from)?.name ?? "Somebody"}</b>: ${text}</p>`)}
<form method="post"><input name="text" aria-label="${nameOf(channel)} message" required>${button("Say", "channel", channel)}</form>`,
        )}`,
      act({ world, player }, sent) {
        const channel = sent.get("channel") ?? "";
        if (!chatsOf(player).includes(channel)) return "You aren't in this chat.";
        say(world, player, channel, sent.get("text") ?? "");
        return "Said.";
      },
    },
  ],
  changes: {
    /** `{ in, text }`: says it in their "faction", "company" or "elimination" chat. */
    says(world, player, value) {
      const { in: place = "faction", text = "" } = fields(value);
      const channel = chatsOf(player).find((one) => one.startsWith(`${place}-`));
      if (!channel) throw new ControlError("They aren't in such a chat");
      say(world, player, channel, String(text));
    },
  },
};
