import { errorText, log } from "../utils/log.ts";

// A player's rank rises with battle stats, but also with level, crimes and networth. Each threshold below that a player
// has reached explains one step of their rank, and so lowers the estimated battle stats by one range.
const statsLevelTriggers = [2, 6, 11, 26, 31, 50, 71, 100];
const statsCrimesTriggers = [100, 5000, 10_000, 20_000, 30_000, 50_000];
const statsNetworthTriggers = [5_000_000, 50_000_000, 500_000_000, 5_000_000_000, 50_000_000_000];
/** The game's ranks, the lowest first. */
export const statsRanksTriggers = [
  "Absolute beginner",
  "Beginner",
  "Inexperienced",
  "Rookie",
  "Novice",
  "Below average",
  "Average",
  "Reasonable",
  "Above average",
  "Competent",
  "Highly competent",
  "Veteran",
  "Distinguished",
  "Highly distinguished",
  "Professional",
  "Star",
  "Master",
  "Outstanding",
  "Celebrity",
  "Supreme",
  "Idolized",
  "Champion",
  "Heroic",
  "Legendary",
  "Elite",
  "Invincible",
];
/** The possible ranges of a player's total battle stats. */
const statsResults = ["< 2k", "2k - 25k", "20k - 250k", "200k - 2.5M", "2M - 25M", "20M - 250M", "> 200M"];

const countReachedTriggers = (value: number, triggers: number[]) =>
  triggers.filter((trigger) => value >= trigger).length;

export const StatsCalculator = {
  /** Estimates the range of a player's battle stats from their public profile. Returns "unk" if a value is missing. */
  calculateStats(crimes: number | null, level: number, networth: number | null, rank: string | null): string {
    try {
      if (crimes === null || networth === null || rank === null) throw new Error("a value is missing");
      const rankValue = statsRanksTriggers.findLastIndex((name) => rank.includes(name)) + 1;
      const resultIndex =
        rankValue -
        countReachedTriggers(level, statsLevelTriggers) -
        countReachedTriggers(crimes, statsCrimesTriggers) -
        countReachedTriggers(networth, statsNetworthTriggers) -
        1;
      return statsResults[resultIndex] ?? "unk";
    } catch (error) {
      log(`Stats can't be estimated: ${errorText(error)}`);
      return "unk";
    }
  },
};
