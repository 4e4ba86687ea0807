import {
  mdiAirplaneLanding,
  mdiAirplaneTakeoff,
  mdiAirport,
  mdiAlarm,
  mdiHome,
  mdiKeyAlert,
  mdiMapMarker,
  mdiPackageVariantClosed,
  mdiRefresh,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { Travel } from "../../models/profile/shared_blocks.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { hasForeignStockSource } from "../../providers/foreign_stocks/stock_sources.ts";
import { analytics } from "../../services/analytics.ts";
import { allNotificationTypes, type NotificationType } from "../../services/exact_alarms.ts";
import { openTappedLink } from "../../services/open_link.ts";
import { homeCity } from "../../services/player_location.ts";
import {
  approachDurationMs,
  getFlightStage,
  getLandingMs,
  getReturnFlightOrigin,
} from "../../services/travel/flights.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { GameLinkButton } from "../../widgets/common/game_link_button.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { ReminderToggle } from "../../widgets/common/reminder_toggle.tsx";
import { ErrorMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { Flag } from "../../widgets/travel/flag.tsx";
import { FlightBarWithGameLink } from "../../widgets/travel/flight_bar.tsx";
import { openStocksAndMaybeTravelAgency } from "../../widgets/travel/foreign_stock_button.tsx";
import { TravelReturnWidget } from "../../widgets/travel/travel_return.tsx";
import "./travel.css";
import { TravelPageState } from "./travel_page_state.ts";

const refreshIntervalSeconds = 10;

/** Shows the user's location and flight, with buttons for landing reminders and a link to foreign stocks. */
const TravelPage = observer(() => {
  const { playerId } = the("UserController");
  useEffect(() => analytics.logScreenView("travel"), []);
  // The key resets the page's error state when another player signs in.
  return <TravelContent key={playerId} />;
});
export default TravelPage;

interface PageStateProps {
  state: TravelPageState;
}

const TravelContent = observer(() => {
  const [state] = useState(() => new TravelPageState());
  const hasApiKey = the("UserController").apiKey !== "";
  const shouldRefresh = useIsPageVisible() && hasApiKey;
  useEffect(() => {
    if (!shouldRefresh) return;
    unawaited(the("OwnStatusController").ownReminders.reminders.loadReminders(), "planned alerts");
    unawaited(state.refreshStatus, "travel");
    return taskTicker.runEverySeconds(refreshIntervalSeconds, state.refreshUnlessMidFlight);
  }, [shouldRefresh, state]);
  const refreshTravel = () => {
    showToast({ text: "Refreshing", seconds: 0.5 });
    unawaited(state.refreshStatus, "travel");
  };
  return (
    <PageFrame
      title="Travel"
      appBarButtons={
        <>
          {hasApiKey && <IconButton icon={mdiRefresh} label="Refresh" captionIfRoom onTap={refreshTravel} />}
          <IconButton
            icon={mdiAlarm}
            label="Travel alerts"
            captionIfRoom="Alerts"
            onTap={() => unawaited(the("Navigation").openPage("TravelOptionsAndroid", {}), "travel options")}
          />
        </>
      }
    >
      <div className="tr-page">{hasApiKey ? <TravelStageView state={state} /> : <MissingKeyMessage />}</div>
    </PageFrame>
  );
});

const MissingKeyMessage = () => (
  <ErrorMessage
    icon={mdiKeyAlert}
    title="Zendra API Key not found!"
    text="Please go to the Settings section and configure your Zendra API Key properly."
  />
);

const TravelStageView = observer(({ state }: PageStateProps) => {
  const { latestTravelStatus, shownApiError } = state;
  const travelStage = useClockValue((now) => latestTravelStatus && getFlightStage(latestTravelStatus, now));
  if (shownApiError) return <LoadErrorView state={state} />;
  if (!latestTravelStatus) return <LoadingMessage />;
  if (travelStage === "home") return <AtHomeView state={state} />;
  if (travelStage === "flying") return <InFlightView state={state} travel={latestTravelStatus} />;
  const hasArrived = travelStage === "arrived";
  return (
    <>
      {hasArrived ? (
        <DestinationFlagOrHomeIcon country={latestTravelStatus.destination ?? ""} />
      ) : (
        <Icon path={mdiAirplaneLanding} className="tr-sign" />
      )}
      <b className="tr-lead k-orange">
        {hasArrived ? "Arrived in" : "Approaching"} {latestTravelStatus.destination}!
      </b>
      <TravelReturnWidget flight={latestTravelStatus} />
      <GamePageButton icon={hasArrived ? mdiMapMarker : mdiAirport} isHighlighted>
        {hasArrived ? "Go visit!" : "Open Zendra"}
      </GamePageButton>
      <ForeignStocksButton state={state} />
    </>
  );
});

const AtHomeView = ({ state }: PageStateProps) => (
  <>
    <Icon path={mdiAirport} className="tr-sign" />
    <b className="tr-lead">NO TRAVEL DETECTED</b>
    <i className="k-quiet k-t12">(auto refreshing)</i>
    <ForeignStocksButton state={state} isHighlighted />
    <TravelAgencyButton isHighlighted={!hasForeignStockSource()} />
  </>
);

const LoadErrorView = observer(({ state }: PageStateProps) => (
  <>
    <ErrorMessage title="ERROR CONTACTING ZENDRA" text={`Error: ${state.shownApiError?.zendraErrorDetails}`}>
      <p>You can still try to visit the website:</p>
      <TravelAgencyButton />
    </ErrorMessage>
    <LandingReminderToggles travel={state.latestTravelStatus} />
    <ForeignStocksButton state={state} />
  </>
));

const InFlightView = observer(({ state, travel }: PageStateProps & { travel: Travel }) => {
  const { statusModel } = the("OwnStatusController");
  const destination = travel.destination ?? "";
  const isHomeward = destination === homeCity;
  const foreignCountry = isHomeward ? getReturnFlightOrigin(statusModel?.status?.description ?? "") : destination;
  return (
    <>
      <DestinationFlagOrHomeIcon country={destination} />
      <b className="k-green">TRAVELING</b>
      <p className="tr-where">Arriving in {destination} at:</p>
      <b className="tr-landing">{createFormatterForGivenTime(getLandingMs(travel)).formatHour}</b>
      <TravelReturnWidget flight={travel} />
      <div className="tr-way">
        <span className="tr-home">
          <Icon path={mdiHome} />
        </span>
        <FlightBarWithGameLink flight={travel} />
        <Flag roundDiameter={32} country={foreignCountry} />
      </div>
      <LandingReminderToggles travel={travel} />
      <ForeignStocksButton state={state} isHighlighted />
    </>
  );
});

const LandingReminderToggles = observer(({ travel }: { travel: Travel | null }) => {
  const { ownReminders } = the("OwnStatusController");
  const hasArrivalTime = useClockValue((now) => travel !== null && getLandingMs(travel) - now > approachDurationMs);
  // Keeps the buttons of reminders that are already set, so that they can be cancelled while the flight is unknown.
  const offeredTypes = allNotificationTypes.filter(
    (notificationType) => hasArrivalTime || (!travel && ownReminders.isReminderSet("travel", notificationType)),
  );
  if (offeredTypes.length === 0) return null;
  return (
    <div className="tr-alerts">
      {offeredTypes.map((notificationType) => (
        <LandingReminderToggle key={notificationType} notificationType={notificationType} />
      ))}
    </div>
  );
});

/** Button that sets or cancels a landing reminder. The dashboard shows the same reminders. */
const LandingReminderToggle = observer(({ notificationType }: { notificationType: NotificationType }) => {
  const { ownReminders } = the("OwnStatusController");
  const isReminderSet = ownReminders.isReminderSet("travel", notificationType);
  const label = `${isReminderSet ? "Cancel" : "Set"} ${notificationType}`;
  return (
    <ReminderToggle
      notificationType={notificationType}
      isSet={isReminderSet}
      accessibleName={label}
      caption={label}
      onTap={() => unawaited(ownReminders.toggleReminder("travel", notificationType), "travel alert")}
    />
  );
});

const DestinationFlagOrHomeIcon = ({ country }: { country: string }) =>
  country === homeCity ? (
    <span className="tr-home tr-picture">
      <Icon path={mdiHome} />
    </span>
  ) : (
    <span className="tr-picture">
      <Flag country={country} width={150} />
    </span>
  );

interface GameButtonProps {
  icon: string;
  /** Whether the button is highlighted as the most likely next action. */
  isHighlighted?: boolean;
  path?: string;
  children: ReactNode;
}

const GamePageButton = ({ icon, isHighlighted, path = "", children }: GameButtonProps) => (
  <GameLinkButton gamePath={path} className={`tr-button ${isHighlighted ? "main" : ""}`}>
    <Icon path={icon} />
    {children}
  </GameLinkButton>
);

const TravelAgencyButton = ({ isHighlighted }: { isHighlighted?: boolean }) => (
  <GamePageButton icon={mdiAirplaneTakeoff} path="travelagency.php" isHighlighted={isHighlighted}>
    Travel Agency
  </GamePageButton>
);

function ForeignStocksButton({ state, isHighlighted }: PageStateProps & { isHighlighted?: boolean }) {
  if (!hasForeignStockSource()) return null;
  // Whether to offer the travel agency: only at home, or while the user's location is unknown.
  const canOpenTravelAgency = () =>
    !state.latestTravelStatus || getFlightStage(state.latestTravelStatus, clock.now()) === "home";
  return (
    <button
      type="button"
      className={`k-tap tr-button ${isHighlighted ? "main" : ""}`}
      onClick={() => unawaited(openStocksAndMaybeTravelAgency(openTappedLink, canOpenTravelAgency), "foreign stocks")}
    >
      <Icon path={mdiPackageVariantClosed} />
      Foreign Stock
    </button>
  );
}
