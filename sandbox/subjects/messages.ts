/*
 * Stores messages to players and shows them through the API and on a page with a form. All
 * messages share one list in the game's state, and a mailbox is the part of it that is addressed
 * to a player and not dated in the future. The form and the control setter both add messages
 * through the same function, which gives them an id and a time. Reading through the API leaves the
 * flags alone, whereas drawing the page marks the whole mailbox as read.
 */
import { type ApiCall, getRequestedLimitOrDefault, requireOwnPlayer, toKeyedObject } from "../api_call.ts";
import { requirePlayerByIdOrName, toFieldsOrEmpty } from "../control_fields.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { html } from "../site/html.ts";
import { drawButton } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { escapeHtml, formatTimeAgo } from "../texts.ts";
import { hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getReceivedEvents } from "./events.ts";

declare module "../state.ts" {
  interface LocalGameState {
    /**
     * The messages of all players, in the order in which they were added. This isn't always the
     * order of their times, so readers have to sort.
     */
    messages: Message[];
  }
}

interface Message {
  id: number;
  to: number;
  /** The sender's id; 0 for the game itself. */
  from: number;
  /**
   * When it was sent, on the clock of `world.nowSeconds()`. A message with a later time stays out
   * of the mailbox until then.
   */
  at: number;
  type: string;
  /**
   * The API returns a number as a number, but escapes a string.
   */
  title: string | number;
  text: string;
  /**
   * This subject sets `seen` and `read` together, so they don't differ unless other code changes
   * one.
   */
  seen: boolean;
  read: boolean;
}

/**
 * Adds an unread message that is sent now. The parameter's type leaves out the id, the time and
 * the flags, because the spread comes last and would replace them.
 */
function sendMessage(world: World, message: Pick<Message, "to" | "from" | "type" | "title" | "text">) {
  world.state.messages.push({ id: world.createId(), at: world.nowSeconds(), seen: false, read: false, ...message });
}

/**
 * Creates the messages of a new game. Each row holds the receiver, the sender or null for the game
 * itself, the age in seconds, the type, the title, the text and, optionally, whether it was read.
 */
function createInitialMessages(world: World): Message[] {
  const { mara, tobias, odette, piet, ines } = getNamedPlayersAndRivals(world);
  const initialMessages: [Player, Player | null, ago: number, string, string | number, string, read?: boolean][] = [
    [mara, tobias, 14 * minuteSeconds, "User message", "Dinner?", "I land at eight. Soup?", false],
    [mara, ines, 6 * hourSeconds, "Faction newsletter", "Saturday: the war", "Be fed, be rested, be there.", false],
    [mara, odette, 26 * hourSeconds, "User message", 12_345, "That is the code. Eat this message."],
    [mara, ines, 60 * hourSeconds, "Company newsletter", "New menu", "No more turnips."],
    [mara, null, 100 * hourSeconds, "Announcement", "Lantern Week", "The harbour glows again next month."],
    [piet, null, 2 * hourSeconds, "Announcement", "Welcome", "Start in the gym.", false],
  ];
  // A row without the last value counts as read. The age is turned into a time, so 14 minutes
  // become now - 840.
  return initialMessages.map(([to, from, secondsAgo, type, title, text, read = true]) => ({
    id: world.createId(),
    to: to.id,
    from: from?.id ?? 0,
    at: world.nowSeconds() - secondsAgo,
    type,
    title,
    text,
    seen: read,
    read,
  }));
}

/**
 * Returns a player's mailbox, the newest message first. For messages of the same second, the
 * higher id comes first, which keeps the order stable.
 */
function getReceivedMessages(world: World, player: Player) {
  const now = world.nowSeconds();
  // The filter makes a new array, so sorting doesn't reorder the state. The messages in it are
  // still the state's own objects, and the page relies on this when it sets their flags.
  return world.state.messages
    .filter(({ to, at }) => to === player.id && at <= now)
    .sort((a, b) => b.at - a.at || b.id - a.id);
}

function createMessagesResponse(call: ApiCall, unreadOnly: boolean): ApiResponse {
  const { world } = call;
  // Read messages are dropped before the limit applies: with a limit of 10, a player who has 12
  // unread messages among 30 gets 10 unread ones, not the unread ones among the newest 10.
  const playerMessages = getReceivedMessages(world, requireOwnPlayer(call)).filter(({ read }) => !unreadOnly || !read);
  // Entries are keyed by the message's id, while `ID` inside them is the sender's. The name is
  // null if the sender isn't a player, as with messages from the game.
  return {
    messages: toKeyedObject(
      playerMessages.slice(0, getRequestedLimitOrDefault(call)),
      ({ id }) => id,
      (message) => ({
        timestamp: message.at,
        ID: message.from,
        name: world.getPlayer(message.from)?.name ?? null,
        type: message.type,
        title: typeof message.title === "number" ? message.title : escapeHtml(message.title),
        seen: message.seen ? 1 : 0,
        read: message.read ? 1 : 0,
      }),
    ),
  };
}

export const messagesSubject: Subject = {
  initialLocalGameValueGetters: { messages: (_, world) => createInitialMessages(world) },
  v1Selections: {
    user: {
      messages: (call) => createMessagesResponse(call, false),
      newmessages: (call) => createMessagesResponse(call, true),
      // Both counts cover the whole mailbox and event list, without the limit that the message
      // selections have.
      notifications: (call) => ({
        notifications: {
          messages: getReceivedMessages(call.world, requireOwnPlayer(call)).filter(({ read }) => !read).length,
          events: getReceivedEvents(call.world, requireOwnPlayer(call)).filter(({ read }) => !read).length,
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
        const playerMessages = getReceivedMessages(world, player);
        const page = html`${playerMessages.map(
          ({ id, from, at, title, text, read }) => html`<details id="message${id}" class="${read ? "read" : "unread"}">
          <summary><b>${world.getPlayer(from)?.name ?? "Zendra"}</b> ${title} <span>${formatTimeAgo(world.nowSeconds() - at)}</span></summary>
          <p>${text}</p></details>`,
        )}
      <form method="post"><h5>Write a message</h5>
      <p><label>To <input name="to" list="players" required></label></p>
      <p><label>Subject <input name="title" maxlength="80"></label></p>
      <p><label>Text <textarea name="text" rows="5" required></textarea></label></p>
      <p>${drawButton("Send", "do", "send")}</p></form>`;
        // This has to come after the page is built, because the classes "read" and "unread" are
        // taken from the flags at that moment. New messages thus look unread on the first visit
        // only, and the API's unread count drops to 0.
        for (const message of playerMessages) message.seen = message.read = true;
        return page;
      },
      handleForm: ({ world, player }, sentForm) => {
        const name = sentForm.get("to")?.trim() ?? "";
        // Accepts an id or a name. Spaces around it are ignored, but the name's upper and lower
        // case must match.
        const recipient = world.state.players.find((one) => [String(one.id), one.name].includes(name));
        if (!recipient) return "There is no such player.";
        // An empty field is sent as an empty string, which `??` would keep, so `||` is needed to
        // get the default title.
        const title = sentForm.get("title") || "No subject";
        sendMessage(world, {
          to: recipient.id,
          from: player.id,
          type: "User message",
          title,
          text: sentForm.get("text") ?? "",
        });
        return `Your message to ${recipient.name} was sent.`;
      },
    },
  ],
  playerPropertySetters: {
    /** Sends the player a message: `{ from, type, title, text }`. */
    message(world, player, value) {
      // Each field is optional. Without `from`, the message comes from the game itself. A numeric
      // title stays a number, so that the API can return it as one; other values become strings.
      const { from, type = "User message", title = "", text = "" } = toFieldsOrEmpty(value);
      sendMessage(world, {
        to: player.id,
        from: from === undefined ? 0 : requirePlayerByIdOrName(world, from).id,
        type: String(type),
        title: typeof title === "number" ? title : String(title),
        text: String(text),
      });
    },
  },
};
