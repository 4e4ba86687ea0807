import { the } from "../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { type EarliestArrivalAndReturn, getEarliestArrivalAndReturn } from "../../services/travel/earliest_return.ts";
import { formatHoursAndMinutes, getLandingMs, type LatestFlight } from "../../services/travel/flights.ts";
import { getItemsSoldPerSecond, predictRestock, type StockHistory } from "../../services/travel/restocks.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { formatClockTime, formatTimeWithDateIfFar } from "./time_texts.ts";

/** A trip from the user's position to a country and back home. */
export interface EarliestJourney extends EarliestArrivalAndReturn {
  /** Where the user is or is flying to: "here" is the country of the stock, "elsewhere" another foreign country. */
  locationAfterLanding: "home" | "here" | "elsewhere";
  isUserFlying: boolean;
  /** Flight time from home to the country, in milliseconds. */
  oneWayFlightMs: number;
}

export function getEarliestJourney(country: CountryName, flight: LatestFlight, now: number): EarliestJourney {
  const { travelTicket } = the("SettingsProvider");
  const trip = getEarliestArrivalAndReturn(country, flight, travelTicket, now);
  const isHomeward = CountryHelper.fromName(flight.destination) === "ZENDRA";
  return {
    ...trip,
    locationAfterLanding: trip.isCurrentDestination ? "here" : isHomeward ? "home" : "elsewhere",
    isUserFlying: getLandingMs(flight) > now,
    oneWayFlightMs: TravelTimes.travelTimeMinutesOneWay(travelTicket, { countryCode: country }) * 60_000,
  };
}

/** Returns when the user is back home or, if they start in the country itself, back there after a flight home. */
const getHomeReturnOrRevisitTime = ({ locationAfterLanding, backHomeAt, oneWayFlightMs }: EarliestJourney) =>
  locationAfterLanding === "here" ? backHomeAt + oneWayFlightMs : backHomeAt;

/** Returns a text that explains the travel times to a stock. Returns "" if the user is at home. */
export function getArrivalTextUnlessAtHome(
  journey: EarliestJourney,
  { countryFullName }: PricedStock,
  flightDestination: string | null,
): string {
  const { locationAfterLanding, isUserFlying, arrivalAt: arrival } = journey;
  if (locationAfterLanding === "home") {
    if (!isUserFlying) return "";
    const arrivalText = `${formatClockTime(arrival)} is your earliest possible arrival time to ${countryFullName}`;
    return `You are flying back to Zendra\n\n${arrivalText} after you land`;
  }
  const positionText = `You are ${isUserFlying ? "flying to" : "visiting"} ${flightDestination}`;
  if (locationAfterLanding === "here") {
    const [placeWord, leaveWord] = isUserFlying ? ["there", "quickly"] : ["here", "now"];
    const returnText = `${formatClockTime(getHomeReturnOrRevisitTime(journey))} is your earliest possible return time if you leave ${leaveWord}`;
    return `${positionText}\n\nIf you like it ${placeWord} and would like to come back later, ${returnText}`;
  }
  const arrivalText = `${formatClockTime(arrival)} is your earliest possible arrival time to ${countryFullName}`;
  return `${positionText}\n\n${arrivalText} after you make your way back to Zendra.`;
}

export interface FlightTimingAdvice {
  /** Main advice, e.g. "Travel NOW". Empty if there isn't enough data. */
  text: string;
  /** Whether the stock may be sold out before the user arrives. */
  isSoldOutRisk: boolean;
  /** When the stock will be sold out, e.g. "Depletes at 14:05 LT". Empty if this is unknown or part of `text`. */
  soldOutTimeText: string;
  /** When to take off in order to land at the next restock, in epoch milliseconds. Null if waiting isn't useful. */
  takeOffAt: number | null;
  /** When the user lands in the country if they follow the advice, in epoch milliseconds. */
  arrivalAt: number;
}

const dayMs = 86_400_000;

/** Recommends when to fly to a stock, based on its sales and restocks. The stock's report may be old. */
export function getFlightTimingAdvice(
  stock: Pick<PricedStock, "quantity" | "lastUpdated">,
  journey: EarliestJourney,
  history: StockHistory,
  now: number,
): FlightTimingAdvice {
  const { arrivalAt: arrival, oneWayFlightMs } = journey;
  const defaultAdvice: FlightTimingAdvice = {
    text: "Travel NOW",
    isSoldOutRisk: false,
    soldOutTimeText: "",
    takeOffAt: null,
    arrivalAt: arrival,
  };
  if (stock.quantity < 1) {
    const nextRestock = predictRestock(history, now);
    if (nextRestock && arrival <= nextRestock.at) {
      const takeOffAt = now + Math.floor((nextRestock.at - arrival) / 1000) * 1000;
      return {
        ...defaultAdvice,
        text: `Travel at ${formatTimeWithDateIfFar(takeOffAt)}`,
        takeOffAt,
        arrivalAt: takeOffAt + oneWayFlightMs,
      };
    }
    return history.averageSoldOutSeconds < 1 ? { ...defaultAdvice, text: "" } : defaultAdvice;
  }
  const depletionRate = getItemsSoldPerSecond(history);
  if (depletionRate === 0) return defaultAdvice;
  const soldOutAt = (stock.lastUpdated + Math.round(stock.quantity / depletionRate)) * 1000;
  if (soldOutAt - now > dayMs) return { ...defaultAdvice, soldOutTimeText: "Depletes in more than a day" };
  if (arrival > soldOutAt) {
    const riskText = soldOutAt > now ? "depletes at" : "may be sold out since";
    return { ...defaultAdvice, text: `Caution, ${riskText} ${formatClockTime(soldOutAt)}`, isSoldOutRisk: true };
  }
  return { ...defaultAdvice, soldOutTimeText: `Depletes at ${formatClockTime(soldOutAt)}` };
}

export interface BarOrCooldownWasteCheck {
  text: string;
  /** Whether a bar fills up or a cooldown ends before the user returns, which wastes energy or time. */
  isWasted: boolean;
}

const hourMs = 3_600_000;

/**
 * Checks which bars fill up and which cooldowns end before the user returns. Values missing from the game's response
 * are skipped.
 */
export function getBarAndCooldownWasteChecks(
  userStatus: BarsStatusCooldownsModel,
  returnAt: number,
  now: number,
): BarOrCooldownWasteCheck[] {
  const { energy, nerve, cooldowns } = userStatus;
  const reportedAt = userStatus.serverTime === null ? now : userStatus.serverTime * 1000;
  const checks: [seconds: number | null | undefined, doneText: string, name: string, laterText: string][] = [
    [energy?.fulltime, "Energy is full", "Energy", "Energy will be full"],
    [nerve?.fulltime, "Nerve is full", "Nerve", "Nerve will be full"],
    [cooldowns.drug, "No drug cooldown", "Drug cooldown", "Drug cooldown will be over"],
    [cooldowns.medical, "No medical cooldown", "Medical cooldown", "Medical cooldown will be over"],
    [cooldowns.booster, "No booster cooldown", "Booster cooldown", "Booster cooldown will be over"],
  ];
  return checks.flatMap(([seconds, doneText, name, laterText]): BarOrCooldownWasteCheck[] => {
    if (seconds === null || seconds === undefined) return [];
    const at = reportedAt + seconds * 1000;
    if (at >= returnAt) return [{ text: `- ${name} OK`, isWasted: false }];
    if (seconds === 0 || at < now) return [{ text: `- ${doneText}`, isWasted: true }];
    const timeText = returnAt - at < 25 * hourMs ? formatHoursAndMinutes(returnAt - at) : "more than a day";
    return [{ text: `- ${laterText} ${timeText} before your return`, isWasted: true }];
  });
}

export const getWasteChecksIfDepartingNow = (
  userStatus: BarsStatusCooldownsModel,
  journey: EarliestJourney,
  now: number,
): BarOrCooldownWasteCheck[] => getBarAndCooldownWasteChecks(userStatus, getHomeReturnOrRevisitTime(journey), now);
