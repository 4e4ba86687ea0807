import { type CountryName, countriesAndHomeCity } from "../../models/travel/country_name.ts";

/** A flight that the user delays until an item is expected back in stock. */
export interface PlannedDeparture {
  /** When to take off, in epoch milliseconds, so that the landing meets the expected restock. */
  departureTime: number;
  country: CountryName;
  itemId: number;
  itemName: string;
}

/** Returns the id of the reminder for a delayed departure. */
export const getDepartureReminderId = ({ country, itemId }: Pick<PlannedDeparture, "country" | "itemId">): number =>
  Number(`211${countriesAndHomeCity.findIndex(([name]) => name === country)}${itemId}`);

/**
 * Returns the country and the item that a reminder's id stands for, or null if the reminder isn't for a delayed
 * departure. Item ids never begin with 0, so the digits have only one meaning.
 */
export function decodeDepartureReminderId(reminderId: number): { countryName: string; itemId: string } | null {
  const [, country, itemId] = /^211(10|\d)([1-9]\d*)$/.exec(String(reminderId)) ?? [];
  return itemId === undefined ? null : { countryName: countriesAndHomeCity[Number(country)]![2], itemId };
}

const delayChoicesInMinutes = [-30, -20, -10, -5, 0, 5, 10, 20, 30];
const maxDelayMinutes = 30;
const minReminderLeadMs = 300_000;

/**
 * Returns the delays in minutes that the user can still choose for the departure; negative ones are earlier than
 * planned. If it is too late for all of them, returns only the longest one.
 */
export function getPossibleDelayMinutes(departureTime: number, now: number): number[] {
  const possibleDelays = delayChoicesInMinutes.filter(
    (delay) => departureTime + delay * 60_000 > now + minReminderLeadMs,
  );
  return possibleDelays.length > 0 ? possibleDelays : [maxDelayMinutes];
}
