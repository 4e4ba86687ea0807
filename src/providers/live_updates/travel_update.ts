import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import { CountryHelper } from "../../models/travel/country_name.ts";
import type { LiveUpdate } from "../../platform/live_updates.ts";
import { getLandingMs, getReturnFlightOrigin } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";
import { createFormatterForGivenTime } from "../create_formatter_for_time.ts";

/** How long a landing is shown. */
const landingShownMs = 900_000;

/** How a live update's title begins during the flight and after the landing. The destination follows. */
const titlePrefixesByDirection = {
  outbound: ["Traveling to", "Arrived in"],
  returnToZendra: ["Returning to", "Returned to"],
  repatriation: ["Repatriating to", "Repatriated to"],
} as const;
export type TripDirection = keyof typeof titlePrefixesByDirection;

interface Trip {
  direction: TripDirection;
  destination: string;
  /** The foreign country of the trip: its destination, or for a flight home its start. */
  foreignCountry: string;
  /** Departure in epoch seconds. */
  departureTimestamp: number;
  /** Landing in epoch seconds. */
  landingTimestamp: number;
}

/** Returns the live update for a trip, from the departure until some time after the landing. */
export function createTravelUpdate({
  direction,
  destination,
  foreignCountry,
  departureTimestamp,
  landingTimestamp,
}: Trip): LiveUpdate {
  const [flyingText, landedText] = titlePrefixesByDirection[direction];
  const to = getLandingMs({ timestamp: landingTimestamp });
  const landingTexts = {
    title: `${landedText} ${destination}`,
    body: `At ${createFormatterForGivenTime(to).formatHour}`,
  };
  const trip = {
    subject: CountryHelper.fromName(destination),
    to,
    until: to + landingShownMs,
    flight: { destination, timestamp: landingTimestamp, departed: departureTimestamp, abroad: foreignCountry },
  };
  if (clock.now() >= to) return { ...trip, ...landingTexts };
  return {
    ...trip,
    title: `${flyingText} ${destination}`,
    body: `Landing at ${createFormatterForGivenTime(to).formatHour}`,
    from: departureTimestamp * 1000,
    afterwards: landingTexts,
  };
}

/** Whether the user is being flown home from a foreign hospital, which happens while they are still a patient. */
function isBeingFlownHomeAsPatient({ statusColor, barsAndStatusModel: model }: StatusObservable): boolean {
  const { status, travel } = model ?? {};
  const isPatient = statusColor === "hospital" && (status?.until ?? 0) * 1000 > clock.now();
  // Excludes players who were taken to hospital at home, as they have already landed.
  const isInTheAir = getLandingMs({ timestamp: travel?.timestamp ?? null }) > clock.now();
  return isPatient && isInTheAir && CountryHelper.fromName(travel?.destination ?? null) === "ZENDRA";
}

export function chooseTravelUpdate(status: StatusObservable, shownUpdate: LiveUpdate | null): LiveUpdate | null {
  const { travel, status: playerStatus } = status.barsAndStatusModel ?? {};
  const { destination, timestamp, departed } = travel ?? {};
  if (!destination || !timestamp || !departed) return null;
  const country = CountryHelper.fromName(destination);
  const landingTime = getLandingMs({ timestamp });
  const isSameTrip = shownUpdate?.subject === country && shownUpdate.to === landingTime;
  // Keeps the live update after the landing, as the host shows the landing and later removes the live update by itself.
  if (isSameTrip && clock.now() >= landingTime) return shownUpdate;
  const isPatient = isBeingFlownHomeAsPatient(status);
  if ((status.statusColor !== "travel" && !isPatient) || clock.now() >= landingTime + landingShownMs) return null;
  const isHomeward = country === "ZENDRA";
  const direction = isPatient ? "repatriation" : isHomeward ? "returnToZendra" : "outbound";
  const foreignCountry = isHomeward ? getReturnFlightOrigin(playerStatus?.description ?? "") : destination;
  const newUpdate = createTravelUpdate({
    direction,
    destination,
    foreignCountry,
    departureTimestamp: departed,
    landingTimestamp: timestamp,
  });
  return isSameTrip && shownUpdate.title === newUpdate.title && shownUpdate.body === newUpdate.body
    ? shownUpdate
    : newUpdate;
}
