import { the } from "../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import {
  type Flight,
  findEarliestTrip,
  formatTimeLeft,
  getLandingTime,
  type Trip,
} from "../../services/travel/flights.ts";
import { getDepletionRate, predictRestock, type StockHistory } from "../../services/travel/restocks.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { hourAndDayText, hourText } from "./time_texts.ts";

/** The way to a stock from where the player is. */
export interface Journey extends Trip {
  /** Where the player is, or where they are flying to, as seen from the stock. */
  from: "home" | "here" | "elsewhere";
  isFlying: boolean;
  /** From home to there. */
  oneWayMs: number;
}

export function journeyTo(country: CountryName, flight: Flight, now: number): Journey {
  const { travelTicket } = the("SettingsProvider");
  const trip = findEarliestTrip(country, flight, travelTicket, now);
  const isHomeward = CountryHelper.fromName(flight.destination) === "ZENDRA";
  return {
    ...trip,
    from: trip.isThere ? "here" : isHomeward ? "home" : "elsewhere",
    isFlying: getLandingTime(flight) > now,
    oneWayMs: TravelTimes.travelTimeMinutesOneWay(travelTicket, { countryCode: country }) * 60_000,
  };
}

/** Who comes back to where they are has the way home and out again before them. */
const returnOf = ({ from, returnAt: back, oneWayMs }: Journey) => (from === "here" ? back + oneWayMs : back);

/** Why the times of a stock are those that they are; empty at home. */
export function explain(journey: Journey, { countryFullName }: PricedStock, place: string | null): string {
  const { from, isFlying, arrivalAt: arrival } = journey;
  if (from === "home") {
    if (!isFlying) return "";
    const earliest = `${hourText(arrival)} is your earliest possible arrival time to ${countryFullName}`;
    return `You are flying back to Zendra\n\n${earliest} after you land`;
  }
  const where = `You are ${isFlying ? "flying to" : "visiting"} ${place}`;
  if (from === "here") {
    const [it, when] = isFlying ? ["there", "quickly"] : ["here", "now"];
    const earliest = `${hourText(returnOf(journey))} is your earliest possible return time if you leave ${when}`;
    return `${where}\n\nIf you like it ${it} and would like to come back later, ${earliest}`;
  }
  const earliest = `${hourText(arrival)} is your earliest possible arrival time to ${countryFullName}`;
  return `${where}\n\n${earliest} after you make your way back to Zendra.`;
}

export interface Advice {
  /** Empty: nobody can tell. */
  text: string;
  /** It may be gone before the player is there. */
  isCaution: boolean;
  more: string;
  /** Then the landing meets the next restock. Null: there is nothing to wait for. */
  leaveAt: number | null;
  thereAt: number;
}

const dayMs = 86_400_000;

/** When to leave for a stock. */
export function adviseOn(quantity: number, journey: Journey, past: StockHistory, now: number): Advice {
  const { arrivalAt: arrival, oneWayMs } = journey;
  const advice = { text: "Travel NOW", isCaution: false, more: "", leaveAt: null, thereAt: arrival };
  if (quantity < 1) {
    const next = predictRestock(past, now);
    if (next && arrival <= next.at) {
      const leaveAt = now + Math.floor((next.at - arrival) / 1000) * 1000;
      return { ...advice, text: `Travel at ${hourAndDayText(leaveAt)}`, leaveAt, thereAt: leaveAt + oneWayMs };
    }
    return past.average < 1 ? { ...advice, text: "" } : advice;
  }
  const rate = getDepletionRate(past);
  if (rate === 0) return advice;
  const empty = now + Math.round(quantity / rate) * 1000;
  if (empty - now > dayMs) return { ...advice, more: "Depletes in more than a day" };
  if (arrival > empty) return { ...advice, text: `Caution, depletes at ${hourText(empty)}`, isCaution: true };
  return { ...advice, more: `Depletes at ${hourText(empty)}` };
}

export interface Check {
  text: string;
  /** Something goes to waste meanwhile. */
  isWaste: boolean;
}

const hourMs = 3_600_000;

/** What of the player's bars and cooldowns runs out before they are back. What the game doesn't tell is left out. */
export function checkBars(own: BarsStatusCooldownsModel, back: number, now: number): Check[] {
  const { energy, nerve, cooldowns } = own;
  const told = own.serverTime === null ? now : own.serverTime * 1000;
  const rows: [seconds: number | null | undefined, over: string, name: string, later: string][] = [
    [energy?.fulltime, "Energy is full", "Energy", "Energy will be full"],
    [nerve?.fulltime, "Nerve is full", "Nerve", "Nerve will be full"],
    [cooldowns.drug, "No drug cooldown", "Drug cooldown", "Drug cooldown will be over"],
    [cooldowns.medical, "No medical cooldown", "Medical cooldown", "Medical cooldown will be over"],
    [cooldowns.booster, "No booster cooldown", "Booster cooldown", "Booster cooldown will be over"],
  ];
  return rows.flatMap(([seconds, over, name, later]): Check[] => {
    if (seconds === null || seconds === undefined) return [];
    const at = told + seconds * 1000;
    if (at >= back) return [{ text: `- ${name} OK`, isWaste: false }];
    if (seconds === 0 || at < now) return [{ text: `- ${over}`, isWaste: true }];
    const span = back - at < 25 * hourMs ? formatTimeLeft(back - at) : "more than a day";
    return [{ text: `- ${later} ${span} before your return`, isWaste: true }];
  });
}

export const checkNow = (own: BarsStatusCooldownsModel, journey: Journey, now: number): Check[] =>
  checkBars(own, returnOf(journey), now);
