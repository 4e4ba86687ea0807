/** The eleven destinations in their fixed order, with the code that stock data has, and the home city last. */
export const countries = [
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

export type CountryName = (typeof countries)[number][0];

const longNames: Record<string, string> = { "United Kingdom": "UK", "United Arab Emirates": "UAE" };

export const CountryHelper = {
  /** By the game's own name of the place; an unknown one is the home city. */
  fromName(name: string | null): CountryName {
    const known = longNames[name ?? ""] ?? name;
    return countries.find(([, , display]) => display === known)?.[0] ?? "ZENDRA";
  },
  /** The code in stock data; null at home and for an unknown place. */
  getCodeFromName: (name: string | null): string | null =>
    countries.find(([country]) => country === CountryHelper.fromName(name))?.[1] ?? null,
};
