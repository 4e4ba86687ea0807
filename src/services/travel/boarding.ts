import { type CountryName, countries } from "../../models/travel/country_name.ts";

/** A flight that is put off until what the player wants is back in stock. */
export interface Departure {
  /** Then the landing meets the expected restock: milliseconds since the epoch. */
  departureTime: number;
  country: CountryName;
  itemId: number;
  itemName: string;
}

/** The number of its reminder. */
export const boardingCall = ({ country, itemId }: Pick<Departure, "country" | "itemId">): number =>
  Number(`211${countries.findIndex(([name]) => name === country)}${itemId}`);

/** What that number means: no item's begins with a zero, so that the country's has one reading. */
export function readBoardingCall(subject: number): { countryName: string; itemId: string } | null {
  const [, country, itemId] = /^211(10|\d)([1-9]\d*)$/.exec(String(subject)) ?? [];
  return itemId === undefined ? null : { countryName: countries[Number(country)]![2], itemId };
}

const delays = [-30, -20, -10, -5, 0, 5, 10, 20, 30];
const latest = 30;
const soonestMs = 300_000;

/** By how many minutes the call can still come earlier or later; when it is too late for any, the last one stays. */
export function validDelays(departureTime: number, now: number): number[] {
  const valid = delays.filter((delay) => departureTime + delay * 60_000 > now + soonestMs);
  return valid.length > 0 ? valid : [latest];
}
