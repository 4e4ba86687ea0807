import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import { CountryHelper } from "../../models/travel/country_name.ts";
import type { LiveUpdate } from "../../platform/live_updates.ts";
import { flownFrom, landingOf } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";
import { playerTime } from "../player_time.ts";

/** For so long a landing is news. */
const newsMs = 900_000;

const directions = {
  outbound: ["Traveling to", "Arrived in"],
  returnToZendra: ["Returning to", "Returned to"],
  repatriation: ["Repatriating to", "Repatriated to"],
} as const;
export type Direction = keyof typeof directions;

interface Trip {
  direction: Direction;
  destination: string;
  /** The country at the other end. */
  abroad: string;
  /** Seconds since the epoch. */
  departed: number;
  timestamp: number;
}

/** How a trip reads from its departure until a while after its landing. */
export function updateOf({ direction, destination, abroad, departed, timestamp }: Trip): LiveUpdate {
  const [flying, landed] = directions[direction];
  const to = landingOf({ timestamp });
  const arrived = { title: `${landed} ${destination}`, body: `At ${playerTime(to).formatHour}` };
  const trip = {
    subject: CountryHelper.fromName(destination),
    to,
    until: to + newsMs,
    flight: { destination, timestamp, departed, abroad },
  };
  if (clock.now() >= to) return { ...trip, ...arrived };
  return {
    ...trip,
    title: `${flying} ${destination}`,
    body: `Landing at ${playerTime(to).formatHour}`,
    from: departed * 1000,
    afterwards: arrived,
  };
}

/** Patients are flown home while they are still in hospital. */
function isFlownHome({ statusColor, barsAndStatusModel: model }: StatusObservable): boolean {
  const { status, travel } = model ?? {};
  const isPatient = statusColor === "hospital" && (status?.until ?? 0) * 1000 > clock.now();
  // Who is taken to hospital at home has landed before.
  const isInTheAir = landingOf({ timestamp: travel?.timestamp ?? null }) > clock.now();
  return isPatient && isInTheAir && CountryHelper.fromName(travel?.destination ?? null) === "ZENDRA";
}

export function travelUpdate(status: StatusObservable, shown: LiveUpdate | null): LiveUpdate | null {
  const { travel, status: state } = status.barsAndStatusModel ?? {};
  const { destination, timestamp, departed } = travel ?? {};
  if (!destination || !timestamp || !departed) return null;
  const country = CountryHelper.fromName(destination);
  const landing = landingOf({ timestamp });
  const isThis = shown?.subject === country && shown.to === landing;
  // The host tells of the landing by itself, and takes it away in the end.
  if (isThis && clock.now() >= landing) return shown;
  const isPatient = isFlownHome(status);
  if ((status.statusColor !== "travel" && !isPatient) || clock.now() >= landing + newsMs) return null;
  const isHomeward = country === "ZENDRA";
  const direction = isPatient ? "repatriation" : isHomeward ? "returnToZendra" : "outbound";
  const abroad = isHomeward ? flownFrom(state?.description ?? "") : destination;
  const next = updateOf({ direction, destination, abroad, departed, timestamp });
  return isThis && shown.title === next.title && shown.body === next.body ? shown : next;
}
