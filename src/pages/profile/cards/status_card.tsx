/*
 * Builds the status card from the page's profile: the state with a coloured dot, its details,
 * travel, market offers and the next race, with the ranked war in the title bar. The game's colour
 * "red", not the state's text, marks hospital and jail, and this one flag drives the highlighted
 * title, the emphasized details and the check for repatriation. The war, details and race parts
 * are observers of their own, so a change in the data that only they read doesn't redraw the whole
 * card.
 */
import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../../config/registry.ts";
import { msToClampedDate } from "../../../utils/days.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { GameLinkButton } from "../../../widgets/common/game_link_button.tsx";
import { useClockValue } from "../../../widgets/common/use_clock_value.ts";
import type { CardProps } from "./card_props.ts";
import { DashboardReminderButton } from "./dashboard_reminder_button.tsx";
import { getWarPhase, RankedWarMini } from "./ranked_war_mini.tsx";
import { bazaarAndMarketLineComponents, componentsShownOnlyInHospital } from "./status_parts.ts";
import { TravelWidget } from "./travel_widget.tsx";

/**
 * Keyed by the game's colour names. An unknown or absent colour has two fallbacks: the card takes
 * the blue of travelling, while the dot turns transparent.
 */
const cssColorsByGameColor: Record<string, string> = {
  green: "var(--mui-fill-okay)",
  red: "var(--mui-fill-hospital)",
  blue: "var(--mui-fill-travelling)",
};

/** Shows the user's current state, e.g. hospital, jail or travelling, with their market offers and next race. */
export const StatusCard = observer(({ page }: CardProps) => {
  const { profile } = page;
  const { colorCodedStatusCard, dedicatedTravelCard } = the("SettingsProvider");
  const status = profile?.status;
  // A profile may be loaded without a status, so both are checked before the status is taken
  // apart.
  if (!profile || !status) return null;
  const { state, color } = status;
  const isInHospitalOrJail = color === "red";
  // A user in hospital or jail can still have travel time left. Such a trip gets a row with its
  // own dot and reminder, because the status line above is taken by the hospital or jail. Absent
  // travel data counts as 0, so it is no repatriation.
  const isRepatriated = isInHospitalOrJail && (profile.travel?.timeLeft ?? 0) >= 1;
  return (
    <TitledCard
      title="Status"
      stateColor={colorCodedStatusCard ? (cssColorsByGameColor[color ?? ""] ?? cssColorsByGameColor.blue) : undefined}
      isTitleHighlighted={isInHospitalOrJail || (state === "Traveling" && !dedicatedTravelCard)}
      actions={<RankedWarWithReminder page={page} />}
    >
      <div className="k-row">
        <span className="k-key">Status:</span>
        <b>{state}</b>
        <StatusDot color={color} />
        <span className="k-end">
          {isInHospitalOrJail && state === "Hospital" && <DashboardReminderButton event="hospital" />}
          {isInHospitalOrJail && state === "Jail" && <DashboardReminderButton event="jail" />}
        </span>
      </div>
      <StatusDetails page={page} isEmphasized={isInHospitalOrJail} />
      {state === "Hospital" &&
        componentsShownOnlyInHospital.map((HospitalView, viewIndex) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
          <HospitalView key={viewIndex} page={page} />
        ))}
      {isInHospitalOrJail && <hr className="p-rule" />}
      {isRepatriated && (
        <div className="k-row">
          <span className="k-key" />
          Travel (repatriated)
          <StatusDot color="blue" />
          <span className="k-end">
            <DashboardReminderButton event="travel" />
          </span>
        </div>
      )}
      {!dedicatedTravelCard && <TravelWidget page={page} repatriated={isRepatriated} />}
      {bazaarAndMarketLineComponents.map((DetailLine, lineIndex) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <DetailLine key={lineIndex} page={page} />
      ))}
      <NextRaceLine page={page} />
    </TitledCard>
  );
});

const StatusDot = observer(({ color }: { color: string | null }) => {
  // Only red gives way to the text colour under this setting; green and blue keep theirs.
  const hasNeutralColor = color === "red" && the("ThemeProvider").accesibilityNoTextColors;
  // The colour reaches the stylesheet through the custom property `--state`, which `CSSProperties`
  // doesn't know, hence the cast below.
  const dotColor = hasNeutralColor ? "var(--text)" : (cssColorsByGameColor[color ?? ""] ?? "transparent");
  return <i className="k-dot" style={{ "--state": dotColor } as CSSProperties} />;
});

const RankedWarWithReminder = observer(({ page }: CardProps) => {
  const { rankedWar, profile, launchBrowser } = page;
  const isRankedWarEnabled = the("SettingsProvider").rankedWarsInProfile;
  // Stands before the early returns because React hooks must run in the same order on each render.
  // So it also runs without a war, and `getWarPhase` has to accept that.
  const warPhase = useClockValue((now) => getWarPhase(rankedWar, now));
  // Without the setting or a faction no war can be shown, so no space is reserved either.
  if (!isRankedWarEnabled || !profile?.faction?.factionId) return null;
  // Reserves the space of a missing war, because a war that appears late would move the buttons under a finger.
  if (!rankedWar || warPhase === "over") return <span className="p-war" />;
  // The reminder button is a sibling of the link, not its child, so a tap on it doesn't open the
  // war page. It appears only before the war starts.
  return (
    <span className="p-war">
      <GameLinkButton openLink={launchBrowser} gamePath="factions.php?step=your#/war/rank">
        <RankedWarMini
          war={rankedWar}
          phase={warPhase}
          userFactionName={profile.faction.factionName ?? ""}
          userFactionTag={profile.faction.factionTag ?? ""}
        />
      </GameLinkButton>
      {warPhase === "upcoming" && <DashboardReminderButton event="rankedWar" />}
    </span>
  );
});

/** Shows when the user's next race starts, with a button for its reminder. */
const NextRaceLine = observer(({ page }: CardProps) => {
  // Reads the time from the same "raceStart" event that the reminder button uses, so the line and
  // the reminder refer to one moment.
  const startAt = the("OwnStatusController").ownReminders.getEventTime("raceStart");
  if (startAt === null) return null;
  return (
    <div className="k-row">
      <span className="k-key">Race:</span>
      starts @ {page.formatTime(msToClampedDate(startAt))}
      <span className="k-end">
        <DashboardReminderButton event="raceStart" />
      </span>
    </div>
  );
});

/**
 * Shows the game's description of the user's state, with a link to the player who caused it. `isEmphasized`: true in
 * hospital and jail.
 */
const StatusDetails = observer(({ page, isEmphasized }: CardProps & { isEmphasized: boolean }) => {
  // Without a profile the three values are undefined, and the check for `details` below ends the
  // rendering.
  const { state, description, details } = page.profile?.status ?? {};
  if (state === "Okay" || !details) return null;
  // Searches for an ID only if the details contain a tag: `<a href="profiles.php?XID=123">` gives
  // "123", while plain text with "XID=123" gives undefined. A tag without an ID also leaves the
  // details unlinked.
  const linkedPlayerId = /<[^>]*>/.test(details) ? /XID=(\d+)/.exec(details)?.[1] : undefined;
  // Built once for both the linked and the plain variant below. Trailing spaces of the description
  // are cut, so that the separator doesn't follow a double space.
  const text = (
    <>
      <span className={isEmphasized ? "p-loud" : undefined}>{HtmlParser.fix((description ?? "").trimEnd())}</span>
      <span className={isEmphasized ? "k-heard" : undefined}> - </span>
      {HtmlParser.fix(details)}
    </>
  );
  // With an ID the whole text becomes the link, which gives a larger target than the word
  // "profile" alone.
  return (
    <div className="k-row p-details">
      <span className="k-key">Details:</span>
      {linkedPlayerId ? (
        <GameLinkButton
          openLink={page.launchBrowser}
          gamePath={`profiles.php?XID=${linkedPlayerId}`}
          className="k-grow"
        >
          {text} (<span className="k-blue">profile</span>)
        </GameLinkButton>
      ) : (
        <span className="k-grow">{text}</span>
      )}
    </div>
  );
});
