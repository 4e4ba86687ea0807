/**
 * The countries to which players can fly, and the home city at the end. Each has the code that identifies it in data
 * about foreign stocks, and its name in the game.
 */
export const countriesAndHomeCity = [
  ["ARGENTINA", "arg", "Argentina"],
  ["CANADA", "can", "Canada"],
  ["CAYMAN_ISLANDS", "cay", "Cayman Islands"],
  ["CHINA", "chi", "China"],
  ["HAWAII", "haw", "Hawaii"],
  ["JAPAN", "jap", "Japan"],
  ["MEXICO", "mex", "Mexico"],
  ["SOUTH_AFRICA", "sou", "South Africa"],
  ["SWITZERLAND", "swi", "Switzerland"],
  ["UAE", "uae", "UAE"],
  ["UNITED_KINGDOM", "uni", "UK"],
  ["ZENDRA", null, "Zendra"],
] as const;

export type CountryName = (typeof countriesAndHomeCity)[number][0];

const shortNameByLongName: Record<string, string> = { "United Kingdom": "UK", "United Arab Emirates": "UAE" };

export const CountryHelper = {
  /** Returns the country with this name. Unknown names give the home city. */
  fromName(name: string | null): CountryName {
    const shortName = shortNameByLongName[name ?? ""] ?? name;
    return countriesAndHomeCity.find(([, , display]) => display === shortName)?.[0] ?? "ZENDRA";
  },
  /** Returns the country's code in data about foreign stocks, e.g. "jap"; null for the home city and unknown names. */
  getCodeFromName: (name: string | null): string | null =>
    countriesAndHomeCity.find(([country]) => country === CountryHelper.fromName(name))?.[1] ?? null,
};
