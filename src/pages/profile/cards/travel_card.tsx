/*
 * Picks a version of the travel card from the profile's status: a flight in progress, a stay
 * abroad, or home. During a flight the buttons below the progress display change as landing comes
 * near, from stock and reminder buttons to a large arrival button. The page state is handed down
 * through the components as their source for the profile, the browser launcher and the update
 * callback. At home the card's body is left to a crime warning, which depends on a polled query
 * and on the clock. The components are MobX observers, so they render again when observable state
 * that they read changes.
 */
import { mdiAirplaneLanding, mdiAirplaneTakeoff, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { allNotificationTypes } from "../../../services/exact_alarms.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { GameLinkButton } from "../../../widgets/common/game_link_button.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import { useClockValue } from "../../../widgets/common/use_clock_value.ts";
import { Flag } from "../../../widgets/travel/flag.tsx";
import { ForeignStockButton } from "../../../widgets/travel/foreign_stock_button.tsx";
import { TravelReturnWidget } from "../../../widgets/travel/travel_return.tsx";
import { disregardCrime, fetchUserCrime, isCrimeDisregarded } from "../organized_crimes.ts";
import type { CardProps } from "./card_props.ts";
import { DashboardReminderButton } from "./dashboard_reminder_button.tsx";
import { DisregardCrimeDialog } from "./organized_crime.tsx";
import { TravelWidget } from "./travel_widget.tsx";

/** Seconds before landing from which the card offers only what the user needs on arrival. */
const landingSoonSeconds = 180;
const hourMs = 3_600_000;

/** Shows the user's flight or location, with links for travelling. */
export const TravelCard = observer(({ page }: CardProps) => {
  const { profile } = page;
  const { dedicatedTravelCard, colorCodedStatusCard } = the("SettingsProvider");
  // Without a profile there is no status to choose a version by, so the card stays away until one
  // is loaded.
  if (!dedicatedTravelCard || !profile) return null;
  const state = profile.status?.state;
  // In hospital with flight time left, the user is still in the air, although the state no longer
  // says "Traveling". With the state "Hospital", a `timeLeft` of 600 gives the flight version; 0
  // or a missing value gives the home version.
  const isRepatriated = state === "Hospital" && (profile.travel?.timeLeft ?? 0) > 0;
  // Home is the fallback for the remaining states, among them jail, hospital without a flight and
  // a missing status. A new state that needs its own version must be handled before this point.
  if (state !== "Traveling" && !isRepatriated)
    return state === "Abroad" ? <AbroadCard page={page} /> : <AtHomeCard page={page} />;
  return (
    <TitledCard
      title="Travel"
      isTitleHighlighted
      stateColor={colorCodedStatusCard ? "var(--mui-fill-travelling)" : undefined}
    >
      {isRepatriated && <p className="k-red k-t11">REPATRIATED</p>}
      <TravelWidget page={page} repatriated={isRepatriated} />
      <FlightActions page={page} />
    </TitledCard>
  );
});

const FlightActions = observer(({ page }: CardProps) => {
  const { profile, launchBrowser, updateCallback } = page;
  // The limit itself counts as landing soon: 181 seconds left still show the reminders, 180 show
  // the arrival button. Missing travel data count as 0 seconds and so lead to the arrival button
  // too.
  if ((profile?.travel?.timeLeft ?? 0) <= landingSoonSeconds) return <ArrivalButton page={page} />;
  return (
    <div className="k-row p-keys">
      <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
      <span className="k-line">
        {allNotificationTypes.map((type) => (
          <DashboardReminderButton key={type} event="travel" notificationTypeOverride={type} />
        ))}
      </span>
    </div>
  );
});

/**
 * Buttons shown shortly before landing, for the game's website and foreign stocks. Their tap and long press are
 * swapped, because players then want the full browser with a single tap.
 */
const ArrivalButton = observer(({ page }: CardProps) => {
  const launchGameBrowser = ({ shortTap }: { shortTap: boolean }) =>
    page.launchBrowser({ url: getGameUrl(""), shortTap });
  return (
    <div className="k-row p-keys">
      <GameLinkButton
        openLink={({ shortTap }) => launchGameBrowser({ shortTap: !shortTap })}
        gamePath=""
        className="k-raised p-arrival"
      >
        <Icon path={mdiAirplaneLanding} />
        <span>
          Approaching
          <br />
          {page.profile?.travel?.destination}
        </span>
      </GameLinkButton>
      <ForeignStockButton launchBrowser={launchGameBrowser} updateCallback={page.updateCallback} />
    </div>
  );
});

const AbroadCard = observer(({ page }: CardProps) => {
  const { profile, launchBrowser, updateCallback } = page;
  // Abroad, the destination of the travel data is taken as the place where the user is. It
  // supplies both the flag and the button's text, and is empty if the data lack it.
  const destination = profile?.travel?.destination ?? "";
  return (
    <TitledCard
      title="Travel"
      isSingleRow
      actions={
        <>
          <GameLinkButton openLink={launchBrowser} gamePath="" className="k-raised">
            <Flag country={destination} />
            <span>
              Visit
              <br />
              {destination}
            </span>
          </GameLinkButton>
          <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
        </>
      }
    >
      {profile?.travel && <TravelReturnWidget flight={profile.travel} />}
    </TitledCard>
  );
});

const AtHomeCard = observer(({ page }: CardProps) => {
  const { launchBrowser, updateCallback } = page;
  return (
    <TitledCard
      title="Travel"
      isSingleRow
      actions={
        <>
          <GameLinkButton
            openLink={launchBrowser}
            gamePath="travelagency.php"
            accessibleName="Open Travel Agency"
            className="k-raised"
          >
            <Icon path={mdiAirplaneTakeoff} />
            <span>
              Travel
              <br />
              Agency
            </span>
          </GameLinkButton>
          <ForeignStockButton launchBrowser={launchBrowser} updateCallback={updateCallback} />
        </>
      }
    >
      <CrimeSoonWarning page={page} />
    </TitledCard>
  );
});

/** Warns players at home of an organized crime in the next ten hours, which they would miss by flying off. */
const CrimeSoonWarning = observer(({ page }: CardProps) => {
  const crimeStatus = page.pollQueryAndGetLastResult(fetchUserCrime)?.oldSystemStatus;
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  // With a limit of 36,000,000 ms, a crime 9 hours away (32,400,000 ms) is soon and one 21 hours
  // away isn't. A time already past gives a negative difference, so an overdue crime still counts
  // as soon.
  const isCrimeSoon = useClockValue(
    (now) => crimeStatus !== undefined && crimeStatus.ocTime.getTime() - now < 10 * hourMs,
  );
  // The returns must stay below the hooks, because React needs the same hooks in the same order on
  // each render. The check of `crimeStatus` repeats a part of `isCrimeSoon`, so that TypeScript
  // knows that it is defined from here on.
  if (!isCrimeSoon || !crimeStatus || isCrimeDisregarded(crimeStatus)) return null;
  const { ocTime, ocEventsKnown, ocEventsText, ocStatusText } = crimeStatus;
  // The text from events takes precedence over the status text; with neither there is nothing to
  // warn of. The button that opens the dialog appears only with the text from events.
  if (!ocEventsKnown && !ocStatusText) return null;
  return (
    <div className="k-orange k-t12 k-line">
      {ocEventsKnown ? ocEventsText : ocStatusText}
      {ocEventsKnown && (
        <IconButton
          isSmall
          iconSize="s"
          icon={mdiInformationOutline}
          label="About this crime"
          onTap={() => setIsDialogOpen(true)}
        />
      )}
      {isDialogOpen && (
        <DisregardCrimeDialog disregardCallback={() => disregardCrime(ocTime)} onClose={() => setIsDialogOpen(false)} />
      )}
    </div>
  );
});
