/*
 * Keeps all players' events in one list of HTML texts and shows each player their own, through the
 * API and on a page. An event's time decides whether it is visible, so future events can be stored
 * in advance and appear when the clock reaches them. Reading works the same way for both outputs,
 * but only the page marks events as read; API requests leave them unread.
 */
import { type ApiCall, getRequestedLimitOrDefault, requireOwnPlayer, toKeyedObject } from "../api_call.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { seededInteger } from "../seeded_random.ts";
import { Html, html } from "../site/html.ts";
import type { LocalGameState, Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { escapeHtml, formatTimeAgo } from "../texts.ts";
import { daySeconds, hourSeconds, minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface LocalGameState {
    /** All players' events. An event with a future time stays hidden until then. */
    events: { id: number; to: number; at: number; html: string; read: boolean }[];
  }
}

/**
 * The link starts with exactly the characters that makeLinksAbsolute searches for, so a change to
 * this form has to be made there too. The name is escaped because events are stored as HTML.
 */
export const getPlayerLinkHtml = ({ id, name }: Player) => `<a href="/profiles.php?XID=${id}">${escapeHtml(name)}</a>`;

/** Adds an event for a player. `at` may be in the future. Links must be relative to the website. */
export function addEvent(world: World, player: Player, html: string, at = world.nowSeconds()) {
  // The text is stored as it is, so callers have to escape any plain text that they put into it.
  world.state.events.push({ id: world.createId(), to: player.id, at, html, read: false });
}

function createInitialEvents(world: World): LocalGameState["events"] {
  const { mara, tobias, odette, piet, ines, foe } = getNamedPlayersAndRivals(world);
  const now = world.nowSeconds();
  const events: LocalGameState["events"] = [];
  // Takes an age instead of a time. A negative age gives a time in the future.
  const addInitialEvent = (to: Player, secondsAgo: number, html: string, read = true) =>
    events.push({ id: world.createId(), to: to.id, at: now - secondsAgo, html, read });
  const viewLink = '[<a href="/loader.php?sid=attackLog&ID=1">view</a>]';
  addInitialEvent(
    odette,
    8 * minuteSeconds,
    `${getPlayerLinkHtml(foe)} attacked and hospitalized you ${viewLink}`,
    false,
  );
  addInitialEvent(
    tobias,
    12 * hourSeconds,
    `You have been selected by ${getPlayerLinkHtml(foe)} to take part in a crime in 21 hours`,
  );
  addInitialEvent(piet, 2 * hourSeconds, "Welcome to the city. The <b>harbour master</b> left $750 for you", false);
  const collectLink = '<a href="/bank.php">Please click here to collect your funds.</a>';
  addInitialEvent(ines, hourSeconds, `Your bank investment has ended. ${collectLink}`, false);
  const maraEvents: [number, string][] = [
    [3 * minuteSeconds, `${getPlayerLinkHtml(foe)} attacked you and lost`],
    [
      25 * minuteSeconds,
      `You were sent 3x Toffee Anchor from ${getPlayerLinkHtml(odette)} with the message: for the road`,
    ],
    [2 * hourSeconds, `${getPlayerLinkHtml(ines)} has given you access to the faction vault`],
    [5 * hourSeconds, `Someone bought 4x Plush Turtle from your bazaar for $246,000`],
    [9 * hourSeconds, "You came 3rd in the Harbour Run race. <br />Your best lap was 01:12"],
    [14 * hourSeconds, "Your faction's next ranked war has been announced"],
    [20 * hourSeconds, "You upgraded your level to 38. Congratulations!"],
    [27 * hourSeconds, `${getPlayerLinkHtml(foe)} mugged you and stole $12,400`],
    [31 * hourSeconds, "The education course you were taking has ended: <b>Introduction to Law</b>"],
    [50 * hourSeconds, "You can begin programming a new virus"],
    [53 * hourSeconds, `The director of <b>Mara&#39;s Noodle Bar</b> has changed your wage to $85,000`],
    [70 * hourSeconds, `${getPlayerLinkHtml(tobias)} has accepted your proposal, you are now engaged`],
  ];
  // The first two of these events are unread and the others read.
  for (const [n, [secondsAgo, html]] of maraEvents.entries()) addInitialEvent(mara, secondsAgo, html, n > 1);
  // Continues the history with an event every seven hours, from 75 hours ago to 75 + 39 * 7 = 348
  // hours ago.
  for (let n = 0; n < 40; n++) {
    addInitialEvent(
      mara,
      (75 + n * 7) * hourSeconds,
      `You found ${seededInteger(2, 9, "coins", n)} coins behind the clock tower`,
    );
  }
  // Adds events that appear only in the future.
  addInitialEvent(
    mara,
    -(3 * daySeconds + 5 * hourSeconds),
    "The education course you were taking has ended: <b>Advanced Locks</b>",
    false,
  );
  // Stays hidden until the clock has moved on by nine days.
  addInitialEvent(mara, -9 * daySeconds, 'Your bank investment has ended [<a href="/bank.php">view</a>]', false);
  return events;
}

/** Returns a player's events, the newest first. */
export function getReceivedEvents(world: World, player: Player) {
  const now = world.nowSeconds();
  // The filter makes a new array, so sorting it doesn't reorder the stored list. The events in it
  // are still the stored objects. For equal times, the higher id comes first.
  return world.state.events
    .filter(({ to, at }) => to === player.id && at <= now)
    .sort((a, b) => b.at - a.at || b.id - a.id);
}

/** Makes the links in an event absolute, as in the real game's responses. */
const makeLinksAbsolute = (html: string, site: string) => html.replaceAll('<a href="/', `<a href = "${site}/`);

function createEventsResponse(call: ApiCall, unreadOnly: boolean): ApiResponse {
  // The limit is exclusive: an event at exactly this time is left out. Without the parameter it is
  // 0.
  const minTimestamp = Number(call.query.get("from") ?? 0);
  // Read events are dropped only if `unreadOnly` is set.
  const playerEvents = getReceivedEvents(call.world, requireOwnPlayer(call)).filter(
    ({ at, read }) => at > minTimestamp && !(unreadOnly && read),
  );
  // The number of events is limited after filtering, so the newest ones that match are kept.
  return {
    events: toKeyedObject(
      playerEvents.slice(0, getRequestedLimitOrDefault(call)),
      ({ id }) => id,
      ({ at, html }) => ({ timestamp: at, event: makeLinksAbsolute(html, call.siteAddress) }),
    ),
  };
}

export const eventsSubject: Subject = {
  initialLocalGameValueGetters: { events: (_, world) => createInitialEvents(world) },
  v1Selections: {
    user: {
      events: (call) => createEventsResponse(call, false),
      // Repeated requests return the same events until the player opens the events page.
      newevents: (call) => createEventsResponse(call, true),
    },
  },
  pages: [
    {
      path: "events.php",
      title: "Events",
      draw: ({ world, player }) => {
        const playerEvents = getReceivedEvents(world, player);
        const page = html`<ul class="events">${playerEvents.map(
          ({ at, html: text, read }) =>
            html`<li class="${read ? "read" : "unread"}"><span>${formatTimeAgo(world.nowSeconds() - at)}</span> ${new Html(text)}</li>`,
        )}</ul>`;
        // Comes after the page is built, so that new events are still drawn as unread this once.
        // The change reaches the game's state because getReceivedEvents returns the stored
        // objects. Future events aren't in the list and remain unread.
        for (const event of playerEvents) event.read = true;
        return page;
      },
    },
  ],
  playerPropertySetters: { event: (world, player, value) => addEvent(world, player, String(value)) },
};
