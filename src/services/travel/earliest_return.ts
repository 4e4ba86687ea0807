import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";
import { getLandingMs, type LatestFlight } from "./flights.ts";
import { TravelTimes } from "./travel_times.ts";

export interface EarliestArrivalAndReturn {
  /** Whether the user is in that country or on the way there. */
  isCurrentDestination: boolean;
  /** The earliest landing there in epoch milliseconds. In the past if the user is already there. */
  arrivalAt: number;
  /** The earliest return home, in epoch milliseconds. */
  backHomeAt: number;
}

/**
 * Returns the earliest possible trip to a country from where the user is or is flying to. All flights between two
 * countries lead through home.
 */
export function getEarliestArrivalAndReturn(
  targetCountry: CountryName,
  flight: LatestFlight,
  ticket: TravelTicket,
  now: number,
): EarliestArrivalAndReturn {
  const minutesFromHome = (countryCode: CountryName) => TravelTimes.travelTimeMinutesOneWay(ticket, { countryCode });
  const currentCountry = CountryHelper.fromName(flight.destination);
  const landingMs = getLandingMs(flight);
  const earliestDeparture = Math.max(now, landingMs);
  const isCurrentDestination = currentCountry === targetCountry;
  const arrivalTime = isCurrentDestination
    ? landingMs
    : earliestDeparture + (minutesFromHome(currentCountry) + minutesFromHome(targetCountry)) * 60000;
  return {
    isCurrentDestination,
    arrivalAt: arrivalTime,
    backHomeAt: Math.max(earliestDeparture, arrivalTime) + minutesFromHome(targetCountry) * 60000,
  };
}
