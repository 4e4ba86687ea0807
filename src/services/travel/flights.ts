import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { homeCity } from "../player_location.ts";
import { TravelTimes } from "./travel_times.ts";

/**
 * The user's current or last flight, as reported by the game. After the landing, `destination` is where the user is.
 */
export interface LatestFlight {
  destination: string | null;
  /** Time of landing, in epoch seconds. */
  timestamp: number | null;
  /** Time of the last departure, in epoch seconds. Stays after the landing; null if the game sent none. */
  departed: number | null;
}

/** Returns the time of landing in epoch milliseconds. */
export const getLandingMs = ({ timestamp }: Pick<LatestFlight, "timestamp">): number => (timestamp ?? 0) * 1000;

/** Returns how much of the flight is over, from 0 to 1. */
export function getFlightProgress(flight: LatestFlight, now: number): number {
  const landingMs = getLandingMs(flight);
  const durationMs = landingMs - (flight.departed ?? 0) * 1000;
  return durationMs > 0 ? Math.min(1, Math.max(0, 1 - (landingMs - now) / durationMs)) : 0;
}

/**
 * Formats a duration: "02h 07m". Negative durations count as 0, because the game may still report a flight that is
 * over.
 */
export function formatHoursAndMinutes(ms: number): string {
  const minutes = Math.max(0, Math.floor(ms / 60_000));
  return `${padToTwoDigits(Math.floor(minutes / 60))}h ${padToTwoDigits(minutes % 60)}m`;
}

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
    : earliestDeparture + (minutesFromHome(currentCountry) + minutesFromHome(targetCountry)) * 60_000;
  return {
    isCurrentDestination,
    arrivalAt: arrivalTime,
    backHomeAt: Math.max(earliestDeparture, arrivalTime) + minutesFromHome(targetCountry) * 60_000,
  };
}

/** The last two minutes of a flight count as "approaching". */
export const approachDurationMs = 120_000;
/** The game lets players leave the plane up to 15 seconds early. */
const maxEarlyLandingMs = 15_000;

/** Returns the stage of the user's travel. */
export function getFlightStage(flight: LatestFlight, now: number): "home" | "flying" | "approaching" | "arrived" {
  const remainingMs = getLandingMs(flight) - now;
  const isFlyingHome = (flight.destination ?? homeCity) === homeCity;
  if (isFlyingHome && remainingMs <= 0) return "home";
  if (!isFlyingHome && remainingMs < maxEarlyLandingMs) return "arrived";
  return remainingMs < approachDurationMs ? "approaching" : "flying";
}

/**
 * Returns the country from which the user flies home, by the status text "Returning to Zendra from Japan". Returns ""
 * if the text names none.
 */
export function getReturnFlightOrigin(description: string): string {
  const country = /to Zendra from (.+?)\s*$/.exec(description)?.[1] ?? "";
  return CountryHelper.getCodeFromName(country) === null ? "" : country;
}
