import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";
import { two } from "../../utils/numbers.ts";
import { home } from "../places.ts";
import { TravelTimes } from "./travel_times.ts";

/** The game's word on the player's last flight, also after its landing: then it says where they are. */
export interface Flight {
  destination: string | null;
  /** Landing and departure in Unix seconds. */
  timestamp: number | null;
  departed: number | null;
}

/** When the player lands, or landed, in milliseconds since the epoch. */
export const landingOf = ({ timestamp }: Pick<Flight, "timestamp">): number => (timestamp ?? 0) * 1000;

/** How much of the flight lies behind the player, from 0 to 1. */
export function partFlown(flight: Flight, now: number): number {
  const landing = landingOf(flight);
  const lasts = landing - (flight.departed ?? 0) * 1000;
  return lasts > 0 ? Math.min(1, Math.max(0, 1 - (landing - now) / lasts)) : 0;
}

/** "02h 07m"; the game may still report a flight whose time is up. */
export function timeLeft(ms: number): string {
  const minutes = Math.max(0, Math.floor(ms / 60_000));
  return `${two(Math.floor(minutes / 60))}h ${two(minutes % 60)}m`;
}

export interface Trip {
  /** The player is in that country, or on the way there. */
  isThere: boolean;
  /** The earliest landing there, in milliseconds since the epoch; a past one where the player already is. */
  arrival: number;
  /** Home again, for who doesn't stay. */
  back: number;
}

/** The earliest trip to a country from wherever the player is or is flying to. Every way leads through home. */
export function earliestTrip(to: CountryName, flight: Flight, ticket: TravelTicket, now: number): Trip {
  const minutesTo = (countryCode: CountryName) => TravelTimes.travelTimeMinutesOneWay(ticket, { countryCode });
  const place = CountryHelper.fromName(flight.destination);
  const landing = landingOf(flight);
  const free = Math.max(now, landing);
  const isThere = place === to;
  const arrival = isThere ? landing : free + (minutesTo(place) + minutesTo(to)) * 60_000;
  return { isThere, arrival, back: Math.max(free, arrival) + minutesTo(to) * 60_000 };
}

/** So long before the landing nothing else counts any more. */
export const approachMs = 120_000;
/** The game lets players off a little early. */
const doorsOpenMs = 15_000;

/** How the player's travel stands: at home, in the air, about to land, or in another country. */
export function travelStage(flight: Flight, now: number): "home" | "flying" | "approaching" | "arrived" {
  const left = landingOf(flight) - now;
  const isHomeward = (flight.destination ?? home) === home;
  if (isHomeward && left <= 0) return "home";
  if (!isHomeward && left < doorsOpenMs) return "arrived";
  return left < approachMs ? "approaching" : "flying";
}

/** The country that a flight home comes from, by the status text: "Returning to Zendra from Japan". */
export function flownFrom(description: string): string {
  const country = /to Zendra from (.+?)\s*$/.exec(description)?.[1] ?? "";
  return CountryHelper.getCodeFromName(country) === null ? "" : country;
}
