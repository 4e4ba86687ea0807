/** The small game's fixed world. Everything that changes is in `world.ts`. */

/** A number from 0 to 1 that is always the same for the same parts: the world looks alive, yet never differs by luck. */
export function chance(...parts: (string | number)[]): number {
  let h = 2166136261;
  for (const c of parts.join("|")) h = Math.imul(h ^ c.charCodeAt(0), 16777619);
  h = Math.imul(h ^ (h >>> 16), 0x45d9f3b);
  h = Math.imul(h ^ (h >>> 15), 0x45d9f3b);
  return ((h ^ (h >>> 16)) >>> 0) / 2 ** 32;
}
export const between = (low: number, high: number, ...parts: (string | number)[]) =>
  low + Math.floor(chance(...parts) * (high - low + 1));
export const pick = <T>(list: readonly T[], ...parts: (string | number)[]): T =>
  list[Math.floor(chance(...parts) * list.length)]!;

export const minute = 60;
export const hour = 3_600;
export const day = 86_400;

export const home = "Zendra";

/** Destination, what its hospital is called, one-way minutes by private plane, price of the flight. */
export const countries = [
  ["Mexico", "Mexican", 18, 6500],
  ["Cayman Islands", "Caymanian", 25, 10000],
  ["Canada", "Canadian", 29, 9000],
  ["Hawaii", "Hawaiian", 94, 11000],
  ["United Kingdom", "British", 111, 18000],
  ["Argentina", "Argentinian", 117, 21000],
  ["Switzerland", "Swiss", 123, 27000],
  ["Japan", "Japanese", 158, 32000],
  ["China", "Chinese", 169, 35000],
  ["UAE", "Emirati", 190, 32000],
  ["South Africa", "South African", 208, 40000],
] as const;

export { statsRanksTriggers as ranks } from "../src/utils/stats_calculator.ts";

/** Each figure that a player's level, crimes and wealth reach lifts the rank by one, and so does each band of strength. */
export const rankSteps = {
  level: [2, 6, 11, 26, 31, 50, 71, 100],
  crimes: [100, 5_000, 10_000, 20_000, 30_000, 50_000],
  networth: [5e6, 5e7, 5e8, 5e9, 5e10],
  strength: [2_000, 25_000, 250_000, 2_500_000, 25_000_000, 250_000_000],
};
export const titles = ["Lookout", "Pickpocket", "Fixer", "Courier", "Forger", "Safecracker", "Smuggler", "Ringleader"];

export const firstNames = [
  "Quiet",
  "Rusty",
  "Velvet",
  "Lucky",
  "Foggy",
  "Copper",
  "Midnight",
  "Salty",
  "Paper",
  "Nimble",
];
export const lastNames = [
  "Otter",
  "Magpie",
  "Badger",
  "Lantern",
  "Teapot",
  "Compass",
  "Heron",
  "Mitten",
  "Walnut",
  "Trombone",
  "Ferret",
];

/** Kind of company, and the positions in it. */
export const companyTypes: Record<number, readonly [string, ...string[]]> = {
  1: ["Noodle Bar", "Dishwasher", "Cook", "Head Cook"],
  2: ["Toy Workshop", "Packer", "Carver", "Master Carver"],
  3: ["Bicycle Couriers", "Rider", "Dispatcher", "Route Planner"],
  4: ["Night Cinema", "Usher", "Projectionist", "Programmer"],
  5: ["Lock Shop", "Apprentice", "Locksmith", "Vault Expert"],
  6: ["Airship Line", "Porter", "Navigator", "Pilot"],
};
export const companies = [
  { id: 2101, type: 1, name: "Mara's Noodle Bar" },
  { id: 2102, type: 3, name: "Two Wheels Good" },
  { id: 2103, type: 5, name: "Pins & Tumblers" },
  { id: 2104, type: 6, name: "Slow Clouds" },
];
export const starterJobs = ["army", "medical", "casino", "education", "law", "grocer"] as const;

/** Kind of home, happiness, price, upkeep a day. */
export const homes: Record<number, readonly [string, number, number, number]> = {
  1: ["Garden Shed", 100, 0, 0],
  2: ["Houseboat", 250, 750_000, 1_000],
  3: ["Clock Tower", 900, 12_500_000, 15_000],
  4: ["Old Lighthouse", 2_500, 150_000_000, 60_000],
  5: ["Private Island", 4_225, 500_000_000, 100_000],
};

/** Course number by number: name, what it teaches, days, price; three courses build on one another. */
const subjects = [
  ["Locks", "How a lock thinks"],
  ["Disguise", "Moustaches and beyond"],
  ["Maps", "Finding the way back"],
  ["Fitness", "Running away faster"],
  ["Bookkeeping", "Two sets of books"],
  ["First Aid", "Plasters and patience"],
  ["Machines", "What the red button does"],
  ["Law", "What not to sign"],
] as const;
const tiers = ["Introduction to", "Practical", "Advanced"] as const;
export const courses = subjects.flatMap(([subject, lesson], s) =>
  tiers.map((tier, t) => ({
    id: s * 3 + t + 1,
    name: `${tier} ${subject}`,
    description: `${lesson}, part ${t + 1}.`,
    code: `${subject.slice(0, 3).toUpperCase()}${t + 1}${String(s + 1).padStart(2, "0")}0`,
    money_cost: [250, 25_000, 400_000][t]!,
    tier: t + 1,
    duration: [7, 14, 28][t]! * 86_400,
    prerequisites: t === 0 ? [] : [s * 3 + t],
  })),
);

/** Short code, name, price about which it swings, shares, what holders get, shares needed for it. */
export const stocks = [
  ["TEA", "Teapot & Daughters", 312.4, 41_000_000, "50 points", 500_000],
  ["FOG", "Foghorn Insurance", 88.75, 120_000_000, "10% cheaper hospital bills", 1_000_000],
  ["OTR", "Otter Shipping", 1204.1, 9_500_000, "A crate of cargo", 100_000],
  ["LMP", "Lamplighter Energy", 512, 33_000_000, "An energy drink pack", 750_000],
  ["PPR", "Paper Boats Media", 41.08, 310_000_000, "A weekly newspaper bonus", 2_000_000],
  ["BRS", "Brass Band Audio", 233.33, 62_000_000, "25 happiness a day", 400_000],
  ["KEY", "Keyhole Security", 745.9, 18_000_000, "Better locks at home", 250_000],
  ["SOU", "Soup Kitchens United", 19.99, 800_000_000, "A bowl of soup", 5_000_000],
  ["CLD", "Slow Clouds Aviation", 990.5, 12_000_000, "Shorter flights", 300_000],
  ["MOS", "Moss & Fern", 150.25, 75_000_000, "A bunch of flowers", 600_000],
] as const;

/** Skill by slug, as crimes train them. */
export const skills = {
  search_for_cash: "Search for Cash",
  bootlegging: "Bootlegging",
  graffiti: "Graffiti",
  shoplifting: "Shoplifting",
  pickpocketing: "Pickpocketing",
  card_skimming: "Card Skimming",
  burglary: "Burglary",
  hustling: "Hustling",
  disposal: "Disposal",
  cracking: "Cracking",
  forgery: "Forgery",
  scamming: "Scamming",
  racing: "Racing",
  reviving: "Reviving",
  hunting: "Hunting",
  arson: "Arson",
} as const;
