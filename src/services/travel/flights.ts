import { CountryHelper } from "../../models/travel/country_name.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { homeCity } from "../player_location.ts";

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

/** The last two minutes of a flight count as "approaching". */
export const approachDurationMs = 120_000;
/** The game lets players leave the plane up to 15 seconds early. */
const maxEarlyLandingMs = 15_000;

/** Returns whether the user is abroad or flying there, as opposed to being at home or flying home. */
export const isAbroadOrFlyingThere = ({ destination }: Pick<LatestFlight, "destination">): boolean =>
  (destination ?? homeCity) !== homeCity;

/** Returns the stage of the user's travel. */
export function getFlightStage(flight: LatestFlight, now: number): "home" | "flying" | "approaching" | "arrived" {
  const remainingMs = getLandingMs(flight) - now;
  const leadsAbroad = isAbroadOrFlyingThere(flight);
  if (!leadsAbroad && remainingMs <= 0) return "home";
  if (leadsAbroad && remainingMs < maxEarlyLandingMs) return "arrived";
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
