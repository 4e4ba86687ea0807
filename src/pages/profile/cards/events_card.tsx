/*
 * Turns the page's events into a foldable timeline, or into a one-line summary of the unread ones
 * when folded. Each row gets its raw HTML, which goes through `processEventMessage`; the resulting
 * text serves both to choose the icon and to be split into runs of plain, bold and linked text.
 * Links open through the page's `launchBrowser` instead of the browser's own navigation, with a
 * flag that tells a short tap from a long press. Taps that just miss a link are caught by the
 * paragraph and passed on to the nearest one.
 */
import { mdiOpenInNew } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type MouseEvent, memo } from "react";
import { the } from "../../../config/registry.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { formatCountWithUnit } from "../../../utils/numbers.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import type { ProfilePageState } from "../profile_page_state.ts";
import { EventIcons } from "./event_icons.tsx";
import { parseEventHtml, processEventMessage } from "./events_timeline_fixes.ts";
import { MissingOrStaleDataError } from "./missing_or_stale_data.tsx";
import { CollapsedSummary, EventOrMessageRow, EventsOrMessagesTimeline, occurrenceTimeFormatted } from "./timeline.tsx";

type LaunchBrowserFunction = ProfilePageState["launchBrowser"];

/** Lists the user's latest events, newest first. */
export const EventsCard = observer(({ page }: { page: ProfilePageState }) => {
  const { isEventsCardOpen, serverTime, launchBrowser } = page;
  const { value: events, isFetched, missingOrStaleError } = page.events;
  const { eventsShowNumber } = the("SettingsProvider");
  const errorMessage = missingOrStaleError && <MissingOrStaleDataError data={page.events} />;
  if (events.length === 0) {
    return (
      <TitledCard title="Events">{errorMessage ?? (isFetched ? "Nothing has happened yet" : "Loading...")}</TitledCard>
    );
  }
  // Rows are newest first, so the unread ones lead the list: with 2 unread, rows 0 and 1 are
  // marked.
  const unreadCount = page.profile?.notifications?.events ?? 0;
  const count = Math.min(eventsShowNumber, events.length);
  const openEventsPage = (shortTap: boolean) => launchBrowser({ url: getGameUrl("events.php#/step=all"), shortTap });
  // Drops events without text, and gives those without a time a timestamp of 0, so that the rows
  // need no null checks.
  const readableEvents = events.flatMap(({ event, timestamp }) => (event ? { event, timestamp: timestamp ?? 0 } : []));
  return (
    <TitledCard
      title="Events"
      isOpen={isEventsCardOpen}
      onToggle={() => page.toggleCardWithoutSaving("isEventsCardOpen")}
      actions={
        <IconButton
          icon={mdiOpenInNew}
          label="Open the events page"
          onTap={() => openEventsPage(true)}
          onLongPress={() => openEventsPage(false)}
        />
      }
    >
      {isEventsCardOpen && errorMessage}
      {isEventsCardOpen ? (
        <EventsOrMessagesTimeline footerText={`Showing last ${count} events`}>
          {readableEvents.slice(0, count).map(({ event, timestamp }, rowIndex) => (
            <EventRow
              // biome-ignore lint/suspicious/noArrayIndexKey: two events may have the same time and text
              key={rowIndex}
              html={event}
              time={occurrenceTimeFormatted(timestamp, serverTime)}
              isUnread={rowIndex < unreadCount}
              launchBrowser={launchBrowser}
            />
          ))}
        </EventsOrMessagesTimeline>
      ) : (
        <CollapsedSummary
          count={unreadCount}
          text={unreadCount === 0 ? "No unread events" : formatCountWithUnit(unreadCount, "unread event")}
        />
      )}
    </TitledCard>
  );
});

/** Row of an event. Memoized, so that a refresh of the dashboard rerenders only changed rows. */
const EventRow = memo(
  ({
    html,
    time,
    isUnread,
    launchBrowser,
  }: {
    html: string;
    /**
     * Already formatted, so that the memo compares strings: a moving server time alone doesn't
     * rerender the row until the visible text changes.
     */
    time: string;
    isUnread: boolean;
    launchBrowser: LaunchBrowserFunction;
  }) => {
    const text = processEventMessage(html);
    return (
      <EventOrMessageRow timeText={time} isUnread={isUnread} icon={<EventIcons text={text} />}>
        {buildEventMessageWidget(text, launchBrowser)}
      </EventOrMessageRow>
    );
  },
);

/** Renders an event's text with its links. */
function buildEventMessageWidget(text: string, launchBrowser: LaunchBrowserFunction) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the links inside support the keyboard
    <p className="k-event" onClick={clickLinkNearTap}>
      {parseEventHtml(text).map(({ text: part, isBold, url }, runIndex) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the text runs never change their order
        <span key={runIndex} style={isBold ? { fontWeight: 700 } : undefined}>
          {url ? <EventLink url={url} text={part} launchBrowser={launchBrowser} /> : part}
        </span>
      ))}
    </p>
  );
}

function EventLink({ url, text, launchBrowser }: { url: string; text: string; launchBrowser: LaunchBrowserFunction }) {
  const longPressHandlers = useLongPress(() => launchBrowser({ url, shortTap: false }));
  return (
    <a
      href={url}
      draggable={false}
      onClick={(event) => {
        // Keeps the browser from following `href` itself in addition to `launchBrowser`.
        event.preventDefault();
        launchBrowser({ url, shortTap: true });
      }}
      {...longPressHandlers}
    >
      {text}
    </a>
  );
}

/** Follows the nearest link within 16 px of a tap, because links in small text are hard to hit. */
function clickLinkNearTap(event: MouseEvent<HTMLElement>) {
  // Also stops a loop: the `click()` below bubbles back up to this paragraph, and without this
  // check it would trigger itself again without end.
  if ((event.target as Element).closest("a")) return;
  // Measures to the nearest edge of the link's boxes, 0 inside; a wrapped link has one box per
  // line. For a box from x 100 to 180 and y 20 to 36, a tap at (190, 40) is 10 px and 4 px off,
  // about 10.8 px in all, so the link is close enough.
  const distanceTo = (link: Element) =>
    Math.min(
      ...[...link.getClientRects()].map(({ left, right, top, bottom }) =>
        Math.hypot(
          Math.max(left - event.clientX, 0, event.clientX - right),
          Math.max(top - event.clientY, 0, event.clientY - bottom),
        ),
      ),
    );
  const [nearestLink] = [...event.currentTarget.querySelectorAll("a")]
    .map((link) => ({ link, distance: distanceTo(link) }))
    .sort((a, b) => a.distance - b.distance);
  // Goes through the link's own click handler, so it counts as a short tap. At exactly 16 px
  // nothing happens.
  if (nearestLink && nearestLink.distance < 16) nearestLink.link.click();
}
