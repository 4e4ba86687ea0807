import { CountryHelper, type CountryName, countriesAndHomeCity } from "../../models/travel/country_name.ts";
import type { TravelTicket } from "../../models/travel/travel_ticket.ts";

/** Minutes of a one-way flight by ticket, in the order of `countriesAndHomeCity`. */
const flightMinutes: Record<TravelTicket, number[]> = {
  standard: [167, 41, 35, 242, 134, 225, 26, 297, 175, 271, 159],
  private: [117, 29, 25, 169, 94, 158, 18, 208, 123, 190, 111],
  wlt: [83, 20, 18, 121, 67, 113, 13, 149, 88, 135, 80],
  business: [50, 12, 11, 72, 40, 68, 8, 89, 53, 81, 48],
};

export const TravelTimes = {
  /** Returns the minutes of a one-way flight; 0 for the home city. The name takes precedence over the code. */
  travelTimeMinutesOneWay(
    ticket: TravelTicket,
    { countryCode = "ZENDRA", countryName = "" }: { countryCode?: CountryName; countryName?: string },
  ): number {
    const country = countryName === "" ? countryCode : CountryHelper.fromName(countryName);
    return flightMinutes[ticket][countriesAndHomeCity.findIndex(([name]) => name === country)] ?? 0;
  },
};
