/*
 * Draws the flight as a progress bar, a flag, an arrival time and the return widget. The travel
 * card uses it for flights and repatriations; without the dedicated card, it adds a reminder
 * button of its own, because that card's flight actions already offer reminders.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { homeCity } from "../../../services/player_location.ts";
import { getLandingMs, getReturnFlightOrigin } from "../../../services/travel/flights.ts";
import { msToClampedDate } from "../../../utils/days.ts";
import { Flag } from "../../../widgets/travel/flag.tsx";
import { FlightBarWithGameLink } from "../../../widgets/travel/flight_bar.tsx";
import { TravelReturnWidget } from "../../../widgets/travel/travel_return.tsx";
import type { CardProps } from "./card_props.ts";
import { DashboardReminderButton } from "./dashboard_reminder_button.tsx";

/** Shows the current flight's progress and arrival time; hidden unless the user is flying. */
export const TravelWidget = observer(({ page, repatriated = false }: CardProps & { repatriated?: boolean }) => {
  const { profile, launchBrowser } = page;
  const { dedicatedTravelCard } = the("SettingsProvider");
  const travel = profile?.travel;
  // A repatriated user has the state "Hospital", so the caller must pass `repatriated`, or nothing
  // would be shown.
  if (!travel || (profile.status?.state !== "Traveling" && !repatriated)) return null;
  // On a flight to `homeCity`, the flag shows where the flight started, taken from the status
  // text; otherwise it shows the destination.
  const destination = travel.destination ?? "";
  return (
    <div className="p-flight-block">
      <div className="k-row">
        <FlightBarWithGameLink flight={travel} openLink={launchBrowser} />
        <Flag
          roundDiameter={32}
          country={destination === homeCity ? getReturnFlightOrigin(profile.status?.description ?? "") : destination}
        />
        {!dedicatedTravelCard && !repatriated && (
          <span className="k-end">
            <DashboardReminderButton event="travel" />
          </span>
        )}
      </div>
      <p className="p-arriving">
        Arriving in {destination} at {page.formatTime(msToClampedDate(getLandingMs(travel)))}
      </p>
      <TravelReturnWidget flight={travel} />
    </div>
  );
});
