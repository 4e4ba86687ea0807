import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { CountryHelper } from "../../models/travel/country_name.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { homeCity } from "../../services/player_location.ts";
import { getEarliestArrivalAndReturn } from "../../services/travel/earliest_return.ts";
import { getLandingMs, type LatestFlight } from "../../services/travel/flights.ts";
import { useClockValue } from "../common/use_clock_value.ts";

interface FlightProps {
  flight: LatestFlight;
}

/** Shows when the user could be home at the earliest, from where they are or from where they are flying to. */
export const TravelReturnWidget = observer(({ flight }: FlightProps) => {
  const { travelTicket } = the("SettingsProvider");
  const country = CountryHelper.fromName(flight.destination);
  const returnTimeText = useClockValue((now) => {
    const { backHomeAt } = getEarliestArrivalAndReturn(country, flight, travelTicket, now);
    return createFormatterForGivenTime(backHomeAt).formatHour;
  });
  return <EarliestReturnTime flight={flight} text={returnTimeText} />;
});

/**
 * Shows when the user could be home at the earliest after a running flight. Assumes that the way back takes as long as
 * this flight, whatever ticket is set in the settings.
 */
export const EarliestReturnAfterFlight = observer(({ flight }: FlightProps) => {
  const landingAt = getLandingMs(flight);
  const flightDurationMs = landingAt - (flight.departed ?? 0) * 1000;
  return (
    <EarliestReturnTime flight={flight} text={createFormatterForGivenTime(landingAt + flightDurationMs).formatHour} />
  );
});

const EarliestReturnTime = ({ flight, text }: FlightProps & { text: string }) =>
  flight.destination === homeCity ? null : <p className="k-quiet k-t12">(earliest return ~{text})</p>;
