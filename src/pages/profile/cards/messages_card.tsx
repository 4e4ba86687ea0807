/*
 * Renders the user's messages as a timeline or, when the card is collapsed, as a count of unread
 * ones. `parseMessages` turns the profile's JSON into pairs of id and message, and the order of
 * that list is kept from there on. The card cuts the list to the number set by the user for the
 * timeline, but hands the summary the whole list, so that it can also count older messages. Taps
 * on the buttons go to the page's `launchBrowser`.
 */
import { mdiAccountDetails, mdiBriefcase, mdiEmail, mdiEmailOpen, mdiOpenInNew, mdiShieldSword } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { ZendraMessage } from "../../../models/profile/own_profile_extended.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { clock } from "../../../utils/clock.ts";
import { JsonObject, type JsonValue } from "../../../utils/exact_json.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { GameLogoLetter } from "./event_icons.tsx";
import {
  CollapsedSummary,
  EventOrMessageRow,
  EventsOrMessagesTimeline,
  getTextColorClassIfEnabled,
  occurrenceTimeFormatted,
} from "./timeline.tsx";

/** Lists the user's latest messages in the order of the game's response. */
export const MessagesCard = observer(({ page }: { page: ProfilePageState }) => {
  // `launchBrowser` is taken out of `page` and called on its own, so it must work without `this`.
  const { profile, isMessagesCardOpen, serverTime, launchBrowser } = page;
  const { messagesShowNumber } = the("SettingsProvider");
  const messages = parseMessages(profile?.messages ?? null);
  // A missing profile ends up here as well, since null is parsed to an empty list. The code below
  // relies on this return: the collapsed summary reads the last message without a check.
  if (messages.length === 0) {
    return (
      <TitledCard title="Messages">
        <p className={getTextColorClassIfEnabled("green")}>You have no unread messages</p>
      </TitledCard>
    );
  }
  // Returns both handlers as props to spread into an `IconButton`. They differ only in `shortTap`.
  const createPageOpener = (path: string) => ({
    onTap: () => launchBrowser({ url: getGameUrl(path), shortTap: true }),
    onLongPress: () => launchBrowser({ url: getGameUrl(path), shortTap: false }),
  });
  // Keeps the first entries, so it depends on the game listing the newest first. If there are
  // fewer messages than the setting, all are shown, and the footer gives the actual number.
  const shownMessages = messages.slice(0, messagesShowNumber);
  // Two flags control a row: `seen` decides whether the row is marked as unread, `read` decides
  // the envelope's icon, label and color. A message can thus be seen but still unread.
  return (
    <TitledCard
      title="Messages"
      isOpen={isMessagesCardOpen}
      onToggle={() => page.toggleCardWithoutSaving("isMessagesCardOpen")}
      actions={<IconButton icon={mdiOpenInNew} label="Open the messages page" {...createPageOpener("messages.php")} />}
    >
      {isMessagesCardOpen ? (
        <EventsOrMessagesTimeline footerText={`Showing last ${shownMessages.length} messages`}>
          {shownMessages.map(({ id, message: { timestamp, seen, read, type, name, title } }) => (
            <EventOrMessageRow
              key={id}
              timeText={occurrenceTimeFormatted(timestamp, serverTime)}
              isUnread={seen === 0}
              icon={messagesInsideIconCases(type)}
            >
              <div className="k-line" style={{ paddingLeft: 4 }}>
                <span className="k-grow" style={{ overflowWrap: "anywhere" }}>
                  <b>{name ?? <i>Zendra</i>}</b>
                  <br />
                  <i>{formatSubject(title)}</i>
                </span>
                <IconButton
                  isSmall
                  icon={read === 0 ? mdiEmail : mdiEmailOpen}
                  label={read === 0 ? "Read the new message" : "Read the message again"}
                  color={read === 0 ? "var(--green)" : undefined}
                  {...createPageOpener(`messages.php#/p=read&ID=${encodeURIComponent(id)}&suffix=inbox`)}
                />
              </div>
            </EventOrMessageRow>
          ))}
        </EventsOrMessagesTimeline>
      ) : (
        <UnreadMessagesSummary messages={messages} shownCount={shownMessages.length} serverTime={serverTime} />
      )}
    </TitledCard>
  );
});

interface MessageWithId {
  /**
   * The key of the message in the JSON object, used in the link that opens it. It isn't the
   * message's own `ID` field: in the tests, the message with key 30 has `ID` 1.
   */
  id: string;
  message: ZendraMessage;
}

function UnreadMessagesSummary({
  messages,
  shownCount,
  serverTime,
}: {
  messages: MessageWithId[];
  /**
   * How many messages from the start of the list the open card would show. These count as recent.
   */
  shownCount: number;
  serverTime: Date;
}) {
  const countUnread = (list: MessageWithId[]) => list.filter(({ message }) => message.read === 0).length;
  const recentUnreadCount = countUnread(messages.slice(0, shownCount));
  // Includes the recent ones. With unread messages at positions 0, 1 and 26 and a `shownCount` of
  // 25, the recent count is 2 and the total 3. If both are equal, the second line is left out, as
  // it would add nothing.
  const totalUnreadCount = countUnread(messages);
  const formatUnreadCount = (count: number) => `${count === 0 ? "No" : count} unread message${count === 1 ? "" : "s"}`;
  // Takes the last entry as the oldest, which relies on the order of the response. The list is
  // never empty here, because the card returns earlier in that case.
  const oldestMessageAge = occurrenceTimeFormatted(messages.at(-1)!.message.timestamp, serverTime);
  return (
    <>
      <CollapsedSummary count={recentUnreadCount} text={`${formatUnreadCount(recentUnreadCount)} (recent)`} />
      {totalUnreadCount > recentUnreadCount && (
        <p className="k-t11 k-quiet">{`${formatUnreadCount(totalUnreadCount)} (since ${oldestMessageAge})`}</p>
      )}
    </>
  );
}

/**
 * Parses the messages. An unreadable one becomes a placeholder. Without any messages the game sends an empty list in
 * place of an object.
 */
function parseMessages(messages: JsonValue): MessageWithId[] {
  if (!(messages instanceof JsonObject)) return [];
  return [...messages].map(([id, value]) => {
    // Each message has its own `try`, so one that can't be parsed doesn't take the others with it.
    // A value that isn't an object throws nothing and simply falls through to the placeholder.
    try {
      if (value instanceof JsonObject) return { id, message: ZendraMessage.fromJson(value) };
    } catch {
      // Continues with the placeholder below.
    }
    // `seen` and `read` are 1 so that the placeholder is neither marked as new nor counted as
    // unread. The null name is displayed as "Zendra", and the empty type gets the default icon.
    const message = { ID: 0, name: null, type: "", title: "Error parsing message", seen: 1, read: 1 };
    return { id, message: { ...message, timestamp: clock.getEpochSeconds() } };
  });
}

/**
 * A subject can arrive as a JSON number, for example 123, and is then shown as "123". Null,
 * objects and other types become "(no subject)".
 */
const formatSubject = (title: JsonValue) =>
  typeof title === "string" ? HtmlParser.fix(title) : typeof title === "number" ? String(title) : "(no subject)";

/** Returns the icon for a message of this type, e.g. a faction newsletter. */
function messagesInsideIconCases(type: string) {
  // Looks for the phrase anywhere in the type, with matching case, and the first match wins. A
  // type without any of the three phrases gets the game's logo letter.
  if (type.includes("Company newsletter")) return <Icon path={mdiBriefcase} color="var(--brown)" />;
  if (type.includes("Faction newsletter")) return <Icon path={mdiShieldSword} color="var(--orange)" />;
  if (type.includes("User message")) return <Icon path={mdiAccountDetails} color="#607D8B" />;
  return <GameLogoLetter />;
}
