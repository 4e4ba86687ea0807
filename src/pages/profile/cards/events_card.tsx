import { mdiOpenInNew } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type MouseEvent, memo } from "react";
import { the } from "../../../config/registry.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { counted } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { CardProblem } from "../../../widgets/common/states.tsx";
import { useLongPress } from "../../../widgets/common/use_long_press.ts";
import type { ProfilePageState } from "../profile_page_state.ts";
import { EventIcons } from "./event_icons.tsx";
import { eventRuns, processEventMessage } from "./events_timeline_fixes.ts";
import { News, occurrenceTimeFormatted, Timeline, TimelineRow } from "./timeline.tsx";

type Launch = ProfilePageState["launchBrowser"];

/** What happened to the player, newest first. */
export const EventsCard = observer(({ page }: { page: ProfilePageState }) => {
  const { events, eventsOpen, eventsError, eventsAt, serverTime, launchBrowser } = page;
  const { eventsShowNumber } = the("SettingsProvider");
  const asOf = eventsAt > 0 ? `As of ${page.timeText(new Date(eventsAt))}. ` : "";
  const problem = eventsError && <CardProblem text={`${asOf}Error: ${eventsError.zendraErrorDetails}`} />;
  if (events.length === 0) {
    return <Card title="Events">{problem ?? (page.eventsKnown ? "Nothing has happened yet" : "Loading...")}</Card>;
  }
  const unread = page.profile?.notifications?.events ?? 0;
  const count = Math.min(eventsShowNumber, events.length);
  const open = (shortTap: boolean) => launchBrowser({ url: gameUrl("events.php#/step=all"), shortTap });
  const told = events.flatMap(({ event, timestamp }) => (event ? { event, timestamp: timestamp ?? 0 } : []));
  return (
    <Card
      title="Events"
      open={eventsOpen}
      onToggle={() => page.toggle("eventsOpen")}
      actions={
        <IconButton
          path={mdiOpenInNew}
          label="Open the events page"
          onTap={() => open(true)}
          onLongPress={() => open(false)}
        />
      }
    >
      {eventsOpen && problem}
      {eventsOpen ? (
        <Timeline end={`Showing last ${count} events`}>
          {told.slice(0, count).map(({ event, timestamp }, place) => (
            <EventRow
              // biome-ignore lint/suspicious/noArrayIndexKey: two events of one second may read the same
              key={place}
              html={event}
              time={occurrenceTimeFormatted(timestamp, serverTime)}
              fresh={place < unread}
              launch={launchBrowser}
            />
          ))}
        </Timeline>
      ) : (
        <News count={unread} text={unread === 0 ? "No unread events" : counted(unread, "unread event")} />
      )}
    </Card>
  );
});

/** Drawn anew only when its own texts change: a refresh of the page leaves most rows alone. */
const EventRow = memo(
  ({ html, time, fresh, launch }: { html: string; time: string; fresh: boolean; launch: Launch }) => {
    const text = processEventMessage(html);
    return (
      <TimelineRow time={time} fresh={fresh} icon={<EventIcons text={text} />}>
        {buildEventMessageWidget(text, launch)}
      </TimelineRow>
    );
  },
);

/** The event as text with its links. */
function buildEventMessageWidget(text: string, launch: Launch) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the links themselves answer the keyboard
    <p className="k-event" onClick={tapNearestLink}>
      {eventRuns(text).map(({ text: part, bold, url }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the runs of a text never move
        <span key={place} style={bold ? { fontWeight: 700 } : undefined}>
          {url ? <EventLink url={url} text={part} launch={launch} /> : part}
        </span>
      ))}
    </p>
  );
}

function EventLink({ url, text, launch }: { url: string; text: string; launch: Launch }) {
  const hold = useLongPress(() => launch({ url, shortTap: false }));
  return (
    <a
      href={url}
      draggable={false}
      onClick={(event) => {
        event.preventDefault();
        launch({ url, shortTap: true });
      }}
      {...hold}
    >
      {text}
    </a>
  );
}

/** Links in small text are hard to hit: a tap beside one means it. */
function tapNearestLink(event: MouseEvent<HTMLElement>) {
  if ((event.target as Element).closest("a")) return;
  const away = (link: Element) =>
    Math.min(
      ...[...link.getClientRects()].map(({ left, right, top, bottom }) =>
        Math.hypot(
          Math.max(left - event.clientX, 0, event.clientX - right),
          Math.max(top - event.clientY, 0, event.clientY - bottom),
        ),
      ),
    );
  const [nearest] = [...event.currentTarget.querySelectorAll("a")]
    .map((link) => ({ link, distance: away(link) }))
    .sort((a, b) => a.distance - b.distance);
  if (nearest && nearest.distance < 16) nearest.link.click();
}
