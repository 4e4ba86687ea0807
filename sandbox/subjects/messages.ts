import { type Call, keyed, limitOf, own } from "../call.ts";
import { castOf } from "../cast.ts";
import { fields, found } from "../control_fields.ts";
import { html } from "../site/html.ts";
import { button } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Reply, Subject } from "../subject.ts";
import { agoText, escapeHtml } from "../texts.ts";
import { hour, minute } from "../times.ts";
import type { World } from "../world.ts";
import { eventsOf } from "./events.ts";

declare module "../state.ts" {
  interface State {
    messages: Message[];
  }
}

interface Message {
  id: number;
  to: number;
  /** 0: the game itself. */
  from: number;
  at: number;
  type: string;
  title: string | number;
  text: string;
  seen: boolean;
  read: boolean;
}

function send(world: World, message: Pick<Message, "to" | "from" | "type" | "title" | "text">) {
  world.state.messages.push({ id: world.newId(), at: world.now(), seen: false, read: false, ...message });
}

function firstMessages(world: World): Message[] {
  const { mara, tobias, odette, piet, ines } = castOf(world);
  const written: [Player, Player | null, ago: number, string, string | number, string, read?: boolean][] = [
    [mara, tobias, 14 * minute, "User message", "Dinner?", "I land at eight. Soup?", false],
    [mara, ines, 6 * hour, "Faction newsletter", "Saturday: the war", "Be fed, be rested, be there.", false],
    [mara, odette, 26 * hour, "User message", 12_345, "That is the code. Eat this message."],
    [mara, ines, 60 * hour, "Company newsletter", "New menu", "No more turnips."],
    [mara, null, 100 * hour, "Announcement", "Lantern Week", "The harbour glows again next month."],
    [piet, null, 2 * hour, "Announcement", "Welcome", "Start in the gym.", false],
  ];
  return written.map(([to, from, ago, type, title, text, read = true]) => ({
    id: world.newId(),
    to: to.id,
    from: from?.id ?? 0,
    at: world.now() - ago,
    type,
    title,
    text,
    seen: read,
    read,
  }));
}

function messagesOf(world: World, player: Player) {
  const now = world.now();
  return world.state.messages
    .filter(({ to, at }) => to === player.id && at <= now)
    .sort((a, b) => b.at - a.at || b.id - a.id);
}

function answer(call: Call, unreadOnly: boolean): Reply {
  const { world } = call;
  const list = messagesOf(world, own(call)).filter(({ read }) => !unreadOnly || !read);
  return {
    messages: keyed(
      list.slice(0, limitOf(call)),
      ({ id }) => id,
      (message) => ({
        timestamp: message.at,
        ID: message.from,
        name: world.player(message.from)?.name ?? null,
        type: message.type,
        title: typeof message.title === "number" ? message.title : escapeHtml(message.title),
        seen: message.seen ? 1 : 0,
        read: message.read ? 1 : 0,
      }),
    ),
  };
}

export const messages: Subject = {
  state: { messages: (_, world) => firstMessages(world) },
  v1: {
    user: {
      messages: (call) => answer(call, false),
      newmessages: (call) => answer(call, true),
      notifications: (call) => ({
        notifications: {
          messages: messagesOf(call.world, own(call)).filter(({ read }) => !read).length,
          events: eventsOf(call.world, own(call)).filter(({ read }) => !read).length,
          awards: 0,
          competition: 0,
        },
      }),
    },
  },
  pages: [
    {
      path: "messages.php",
      title: "Messages",
      draw: ({ world, player }) => {
        const list = messagesOf(world, player);
        const page = html`${list.map(
          ({ id, from, at, title, text, read }) => html`<details id="message${id}" class="${read ? "read" : "unread"}">
          <summary><b>${world.player(from)?.name ?? "Zendra"}</b> ${title} <span>${agoText(world.now() - at)}</span></summary>
          <p>${text}</p></details>`,
        )}
      <form method="post"><h5>Write a message</h5>
      <p><label>To <input name="to" list="players" required></label></p>
      <p><label>Subject <input name="title" maxlength="80"></label></p>
      <p><label>Text <textarea name="text" rows="5" required></textarea></label></p>
      <p>${button("Send", "do", "send")}</p></form>`;
        for (const message of list) message.seen = message.read = true;
        return page;
      },
      act: ({ world, player }, sent) => {
        const name = sent.get("to")?.trim() ?? "";
        const to = world.state.players.find((one) => [String(one.id), one.name].includes(name));
        if (!to) return "There is no such player.";
        const title = sent.get("title") || "No subject";
        send(world, { to: to.id, from: player.id, type: "User message", title, text: sent.get("text") ?? "" });
        return `Your message to ${to.name} was sent.`;
      },
    },
  ],
  changes: {
    /** `{ from, type, title, text }` */
    message(world, player, value) {
      const { from, type = "User message", title = "", text = "" } = fields(value);
      send(world, {
        to: player.id,
        from: from === undefined ? 0 : found(world, from).id,
        type: String(type),
        title: typeof title === "number" ? title : String(title),
        text: String(text),
      });
    },
  },
};
