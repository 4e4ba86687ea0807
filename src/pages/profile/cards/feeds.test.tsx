import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observable } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, the } from "../../../config/registry.ts";
import { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { ThemeProvider } from "../../../providers/theme_provider.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { FetchedData } from "../fetched_data.ts";
import type { ProfilePageState } from "../profile_page_state.ts";
import { EventsCard } from "./events_card.tsx";
import { MessagesCard } from "./messages_card.tsx";
import { occurrenceTimeFormatted } from "./timeline.tsx";

/**
 * In seconds, like the timestamps in the JSON. A `Date` needs it multiplied by 1000.
 */
const now = 1_700_000_000;
const launchBrowser = vi.fn();

/** Creates the part of the dashboard's state that the events and messages cards use. */
function createPage(profileJson: string, otherFields: Partial<ProfilePageState> = {}) {
  const state = {
    profile: OwnProfileExtended.fromJson(readJsonObject(profileJson)),
    events: new FetchedData([]),
    isEventsCardOpen: true,
    isMessagesCardOpen: true,
    serverTime: new Date(now * 1000),
    launchBrowser,
    ...otherFields,
  };
  // `deep: false` makes the fields observable but leaves their values as they are, so the cards
  // get the very objects passed in. The double cast is needed because only some fields of
  // `ProfilePageState` exist here.
  return observable(state, undefined, { deep: false }) as unknown as ProfilePageState;
}

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  provide("ThemeProvider", () => new ThemeProvider());
  provide("SettingsProvider", () => new SettingsProvider());
  // The mock is shared by all tests in the file, so calls from an earlier test would otherwise
  // count in the next one.
  launchBrowser.mockReset();
});
afterEach(async () => {
  // Unmounts the components before the platform ends, so none of them is still on screen without
  // it.
  cleanup();
  await platform.end();
});

test("renders 200 events, some with hostile HTML, as text with working links only", () => {
  const hostileHtml = [
    "<script>window.hurt = 1</script>",
    '<img src=x onerror="window.hurt = 1">',
    '<svg onload="window.hurt = 1"><a href="javascript:window.hurt=1">x</a></svg>',
    '<iframe srcdoc="<script>parent.hurt = 1</script>"></iframe>',
    '<b onmouseover="window.hurt = 1" style="position:fixed">over</b>',
    '<a href="javascript:window.hurt=1">free money</a>',
    '<a href="data:text/html,<script>opener.hurt=1</script>">free points</a>',
  ];
  // The list above has seven entries, so with `n % 8` every eighth event has no hostile part and
  // holds only the ordinary link. Events are one minute apart, newest first.
  const events = Array.from({ length: 200 }, (_, n) => ({
    timestamp: now - n * 60,
    event: `${hostileHtml[n % 8] ?? ""} <a href="/profiles.php?XID=${n}" onclick="window.hurt = 1">Player${n}</a> attacked you`,
  }));
  const page = createPage(`{"notifications":{"events":3}}`, { events: new FetchedData(events) });
  // Raises the limit to the number of events created, since the checks below expect a row for
  // each.
  the("SettingsProvider").eventsShowNumber = 200;
  const { container } = render(<EventsCard page={page} />);
  expect(screen.getAllByRole("listitem")).toHaveLength(200);
  // The three fresh rows come from the count of 3 in the profile's notifications, not from
  // anything in the events.
  expect(container.querySelectorAll(".k-fresh")).toHaveLength(3);
  expect(container.querySelector("script, img, iframe, [onclick], [onmouseover], [onload], [srcdoc]")).toBeNull();
  // Queries all links once: a query for each link would be too slow on a busy machine.
  const links = screen.getAllByRole("link");
  // The exact list also proves that "x", "free money" and "free points" did not become links,
  // because their addresses aren't web pages.
  expect(links.map(({ textContent }) => textContent)).toEqual(events.map((_, n) => `Player${n}`));
  links.forEach((eventLink, n) => {
    fireEvent.click(eventLink);
    const url = `${platform.config.gameSite}/profiles.php?XID=${n}`;
    expect(launchBrowser).toHaveBeenLastCalledWith({ url, shortTap: true });
  });
  // Comes after the clicks, because an `onclick` handler that survived would set `hurt` only then.
  expect(window).not.toHaveProperty("hurt");
});

/**
 * The timestamp is 7200 seconds before `now`, which gives the "2 hrs ago" expected below. There is
 * no name, so the card shows "Zendra" as the sender.
 */
const createMessageJson = (id: number, read: number, otherFields = "") =>
  `"${id}":{"timestamp":${now - 7200},"ID":1,"type":"User message","title":"No ${id}","seen":1,"read":${read}${otherFields}}`;

test("lists messages in the game's order, with a placeholder for an unreadable one", () => {
  // The ids descend on purpose. A plain JavaScript object would list integer keys in ascending
  // order, 10, 20, 30, and lose the order of the response.
  const page = createPage(
    `{"messages":{${createMessageJson(30, 0)},${createMessageJson(20, 1)},"10":{"title":"broken"}}}`,
  );
  render(<MessagesCard page={page} />);
  const rows = screen.getAllByRole("listitem").map(({ textContent }) => textContent);
  // `textContent` joins age, sender and subject without spaces. The third message has only a
  // title, so it must end up as the placeholder.
  expect(rows).toEqual(["2 hrs agoZendraNo 30", "2 hrs agoZendraNo 20", expect.stringContaining("Error parsing")]);
  // `getByRole` fails on more than one match, so this also checks that only message 30 is offered
  // as new.
  fireEvent.click(screen.getByRole("button", { name: "Read the new message" }));
  const url = `${platform.config.gameSite}/messages.php#/p=read&ID=30&suffix=inbox`;
  expect(launchBrowser).toHaveBeenCalledWith({ url, shortTap: true });
});

test("counts recent and older unread messages separately in a collapsed card", () => {
  // Unread messages are at positions 0, 1 and 26. The expected text needs a display limit from 2
  // to 26, so that the last of them falls outside the recent ones. The second number, 3, is the
  // total and includes the first two.
  const messageEntries = Array.from({ length: 30 }, (_, n) =>
    createMessageJson(100 - n, [0, 1, 26].includes(n) ? 0 : 1),
  );
  const { container } = render(
    <MessagesCard page={createPage(`{"messages":{${messageEntries}}}`, { isMessagesCardOpen: false })} />,
  );
  expect(container.textContent).toContain("2 unread messages (recent)3 unread messages (since 2 hrs ago)");
});

// The values lie on both sides of each change of unit, and ages are rounded down: 200,000 seconds
// are 2.3 days and give 2. A negative age, from a timestamp later than the server time, counts as
// seconds.
test.each([
  [-5, "Seconds ago"],
  [59, "Seconds ago"],
  [60, "1 min ago"],
  [3599, "59 mins ago"],
  [3600, "1 hr ago"],
  [86_399, "23 hrs ago"],
  [86_400, "1 days ago"],
  [200_000, "2 days ago"],
])("formats %d seconds as %s", (seconds, text) => {
  expect(occurrenceTimeFormatted(now - seconds, new Date(now * 1000))).toBe(text);
});
