import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { CountryHelper } from "../../models/travel/country_name.ts";
import { playerTime } from "../../providers/player_time.ts";
import { home } from "../../services/places.ts";
import { earliestTrip, type Flight } from "../../services/travel/flights.ts";
import { useOnClock } from "../common/use_now.ts";

/** When the player could be home again at the earliest, from where they are or are flying to. */
export const TravelReturnWidget = observer(({ flight }: { flight: Flight }) => {
  const { travelTicket } = the("SettingsProvider");
  const country = CountryHelper.fromName(flight.destination);
  const text = useOnClock((now) => {
    const { back } = earliestTrip(country, flight, travelTicket, now);
    return playerTime(back).formatHour;
  });
  return flight.destination === home ? null : <p className="k-quiet k-t12">(earliest return ~{text})</p>;
});
