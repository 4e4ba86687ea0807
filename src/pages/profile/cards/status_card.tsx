import { observer } from "mobx-react-lite";
import type { CSSProperties } from "react";
import { the } from "../../../config/registry.ts";
import { dateAt } from "../../../utils/days.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { LinkButton } from "../../../widgets/common/link_button.tsx";
import { useOnClock } from "../../../widgets/common/use_now.ts";
import { AlertButton } from "./alert_button.tsx";
import type { CardProps } from "./card_props.ts";
import { RankedWarMini, warPhase } from "./ranked_war_mini.tsx";
import { hospitalHelp, statusLines } from "./status_parts.ts";
import { TravelWidget } from "./travel_widget.tsx";

const fills: Record<string, string> = {
  green: "var(--mui-fill-okay)",
  red: "var(--mui-fill-hospital)",
  blue: "var(--mui-fill-travelling)",
};

/** Where the player stands right now. */
export const StatusCard = observer(({ page }: CardProps) => {
  const { profile } = page;
  const { colorCodedStatusCard, dedicatedTravelCard } = the("SettingsProvider");
  const status = profile?.status;
  if (!profile || !status) return null;
  const { state, color } = status;
  const isHeld = color === "red";
  const isFlownHome = isHeld && (profile.travel?.timeLeft ?? 0) >= 1;
  return (
    <Card
      title="Status"
      state={colorCodedStatusCard ? (fills[color ?? ""] ?? fills.blue) : undefined}
      runs={isHeld || (state === "Traveling" && !dedicatedTravelCard)}
      actions={<War page={page} />}
    >
      <div className="k-row">
        <span className="k-key">Status:</span>
        <b>{state}</b>
        <Dot color={color} />
        <span className="k-end">
          {isHeld && state === "Hospital" && <AlertButton event="hospital" />}
          {isHeld && state === "Jail" && <AlertButton event="jail" />}
        </span>
      </div>
      <Details page={page} loud={isHeld} />
      {state === "Hospital" &&
        hospitalHelp.map((Help, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a fixed table
          <Help key={place} page={page} />
        ))}
      {isHeld && <hr className="p-rule" />}
      {isFlownHome && (
        <div className="k-row">
          <span className="k-key" />
          Travel (repatriated)
          <Dot color="blue" />
          <span className="k-end">
            <AlertButton event="travel" />
          </span>
        </div>
      )}
      {!dedicatedTravelCard && <TravelWidget page={page} repatriated={isFlownHome} />}
      {statusLines.map((Line, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a fixed table
        <Line key={place} page={page} />
      ))}
      <Race page={page} />
    </Card>
  );
});

const Dot = observer(({ color }: { color: string | null }) => {
  const plain = color === "red" && the("ThemeProvider").accesibilityNoTextColors;
  const fill = plain ? "var(--text)" : (fills[color ?? ""] ?? "transparent");
  return <i className="k-dot" style={{ "--state": fill } as CSSProperties} />;
});

const War = observer(({ page }: CardProps) => {
  const { rankedWar, profile, launchBrowser } = page;
  const shown = the("SettingsProvider").rankedWarsInProfile;
  const phase = useOnClock((now) => warPhase(rankedWar, now));
  if (!shown || !profile?.faction?.factionId) return null;
  // A war comes late and goes: its place stays, so that nothing moves under a finger.
  if (!rankedWar || phase === "over") return <span className="p-war" />;
  return (
    <span className="p-war">
      <LinkButton launch={launchBrowser} path="factions.php?step=your#/war/rank">
        <RankedWarMini
          war={rankedWar}
          phase={phase}
          name={profile.faction.factionName ?? ""}
          tag={profile.faction.factionTag ?? ""}
        />
      </LinkButton>
      {phase === "upcoming" && <AlertButton event="rankedWar" />}
    </span>
  );
});

/** A race that is about to start, for its alert. */
const Race = observer(({ page }: CardProps) => {
  const due = the("OwnStatusController").alerts.due("raceStart");
  if (due === null) return null;
  return (
    <div className="k-row">
      <span className="k-key">Race:</span>
      starts @ {page.timeText(dateAt(due))}
      <span className="k-end">
        <AlertButton event="raceStart" />
      </span>
    </div>
  );
});

/** What the game says about the state, with a way to the player who caused it. `loud`: the player waits for its end. */
const Details = observer(({ page, loud }: CardProps & { loud: boolean }) => {
  const { state, description, details } = page.profile?.status ?? {};
  if (state === "Okay" || !details) return null;
  const player = /<[^>]*>/.test(details) ? /XID=(\d+)/.exec(details)?.[1] : undefined;
  const text = (
    <>
      <span className={loud ? "p-loud" : undefined}>{HtmlParser.fix((description ?? "").trimEnd())}</span>
      <span className={loud ? "k-heard" : undefined}> - </span>
      {HtmlParser.fix(details)}
    </>
  );
  return (
    <div className="k-row p-details">
      <span className="k-key">Details:</span>
      {player ? (
        <LinkButton launch={page.launchBrowser} path={`profiles.php?XID=${player}`} className="k-grow">
          {text} (<span className="k-blue">profile</span>)
        </LinkButton>
      ) : (
        <span className="k-grow">{text}</span>
      )}
    </div>
  );
});
