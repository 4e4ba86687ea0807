import { the } from "../../config/registry.ts";
import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import { CountryHelper } from "../../models/travel/country_name.ts";
import type { LiveUpdate } from "../../platform/live_updates.ts";
import { TimeFormatter } from "../../services/time_formatter.ts";
import { flownFrom, landingOf } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";

/** For so long a landing is news. */
const newsMs = 900_000;

export const directions = {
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

/** "14:05 ZCT", as the player reads clocks. */
export function timeText(ms: number): string {
  const { currentTimeFormat, currentTimeZone } = the("SettingsProvider");
  return new TimeFormatter(new Date(ms), currentTimeFormat, currentTimeZone).formatHour;
}

/** How a trip reads from its departure until a while after its landing. */
export function updateOf({ direction, destination, abroad, departed, timestamp }: Trip): LiveUpdate {
  const [flying, landed] = directions[direction];
  const to = landingOf({ timestamp });
  const arrived = { title: `${landed} ${destination}`, body: `At ${timeText(to)}` };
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
    body: `Landing at ${timeText(to)}`,
    from: departed * 1000,
    afterwards: arrived,
  };
}

/** Patients are flown home while they are still in hospital. */
function isFlownHome({ statusColor, barsAndStatusModel: model }: StatusObservable): boolean {
  const isPatient = statusColor === "hospital" && (model?.status?.until ?? 0) * 1000 > clock.now();
  return isPatient && CountryHelper.fromName(model?.travel?.destination ?? null) === "ZENDRA";
}

export function travelUpdate(status: StatusObservable, shown: LiveUpdate | null): LiveUpdate | null {
  const { travel, status: state } = status.barsAndStatusModel ?? {};
  const { destination, timestamp, departed } = travel ?? {};
  if (!destination || !timestamp || !departed) return null;
  const landing = landingOf({ timestamp });
  const hasLanded = clock.now() >= landing;
  const isThis = shown?.subject === CountryHelper.fromName(destination) && shown.to === landing;
  // The host tells of the landing by itself, and takes it away in the end.
  if (isThis && hasLanded) return shown;
  const isPatient = isFlownHome(status);
  if ((status.statusColor !== "travel" && !isPatient) || clock.now() >= landing + newsMs) return null;
  const isHomeward = CountryHelper.fromName(destination) === "ZENDRA";
  const direction = isPatient ? "repatriation" : isHomeward ? "returnToZendra" : "outbound";
  const abroad = isHomeward ? flownFrom(state?.description ?? "") : destination;
  const next = updateOf({ direction, destination, abroad, departed, timestamp });
  return isThis && shown.title === next.title ? shown : next;
}
