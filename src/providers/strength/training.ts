import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { StatsCalculator } from "../../services/stats_calculator.ts";
import type { StrengthColor } from "../../services/strength_tone.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";

/** A player's count of something, compared with the user's. */
export interface CountComparison {
  /** The player's count minus the user's. */
  difference: number;
  /** Colour of the difference, or null if the difference means nothing. */
  tone: StrengthColor | null;
}

/** How much a player has trained compared with the user, judged by the drugs and items they have used. */
export interface TrainingComparisonWithUser {
  xanax: CountComparison;
  refills: CountComparison;
  statEnhancers: CountComparison;
  energyDrinks: CountComparison;
  /** Comparison of the numbers of awards, or null if the player's number is unknown. */
  awardCountComparison: CountComparison | null;
  /**
   * Colour that shows how likely the player trains in the Sports Science Lab (SSL), which is closed to players who take
   * many drugs. Null if they have taken too many.
   */
  sportsLabTrainingProbabilityTone: StrengthColor | null;
  otherPlayerDrugCounts: { xanax: number; ecstasy: number; lsd: number };
}

/** How many of each item that speeds up training a player has used so far. */
export interface UsedItemAndAwardCounts {
  xanax: number;
  refills: number;
  statEnhancers: number;
  energyDrinks: number;
  ecstasy: number;
  lsd: number;
  /** Number of awards, or null if it is unknown. */
  totalAwardCount: number | null;
}

export function getUsedItemAndAwardCounts({
  personalStats,
  awards,
}: Pick<OtherProfileKuvo, "personalStats" | "awards">): UsedItemAndAwardCounts | null {
  if (!personalStats) return null;
  const { xanax, ecstasy, lsd, energyRefills, statEnhancers, energyDrinks } = personalStats;
  return { xanax, ecstasy, lsd, refills: energyRefills, statEnhancers, energyDrinks, totalAwardCount: awards };
}

/** Returns the user's counts. `ecstasy` and `lsd` are 0, because only the other player's matter. */
export const getOwnCountsForComparison = ({
  personalstats: ownStats,
}: OwnPersonalStatsModel): UsedItemAndAwardCounts => ({
  xanax: ownStats?.xantaken ?? 0,
  refills: ownStats?.refills ?? 0,
  statEnhancers: ownStats?.statenhancersused ?? 0,
  energyDrinks: ownStats?.energydrinkused ?? 0,
  ecstasy: 0,
  lsd: 0,
  totalAwardCount: UserHelper.awards,
});

/** Compares two counts. Differences up to `margin` count as similar ("orange"). */
const compareCounts = (playerCount: number, userCount: number, margin: number): CountComparison => {
  const difference = playerCount - userCount;
  return { difference, tone: difference > margin ? "red" : difference < -margin ? "green" : "orange" };
};

export function compareTraining(
  otherUses: UsedItemAndAwardCounts,
  ownUses: UsedItemAndAwardCounts,
): TrainingComparisonWithUser {
  const { xanax, ecstasy, lsd } = otherUses;
  const statEnhancers = compareCounts(otherUses.statEnhancers, ownUses.statEnhancers, 0);
  return {
    xanax: compareCounts(xanax, ownUses.xanax, 10),
    refills: compareCounts(otherUses.refills, ownUses.refills, 10),
    statEnhancers: statEnhancers.difference === 0 ? { difference: 0, tone: null } : statEnhancers,
    energyDrinks: compareCounts(otherUses.energyDrinks, ownUses.energyDrinks, 0),
    awardCountComparison:
      otherUses.totalAwardCount === null
        ? null
        : compareCounts(otherUses.totalAwardCount, ownUses.totalAwardCount ?? 0, 0),
    sportsLabTrainingProbabilityTone: xanax + ecstasy > 150 ? null : lsd <= 50 ? "green" : lsd < 100 ? "orange" : "red",
    otherPlayerDrugCounts: { xanax, ecstasy, lsd },
  };
}

/** The parts of a player's public profile that help to judge the player's strength. */
export interface ProfileSummary {
  factionName: string;
  /** Time since the last action, e.g. "5 minutes ago". */
  lastActionRelative: string;
  /** Estimated battle stats, e.g. "2M - 25M"; "unk" if there is no estimate. */
  estimate: string;
  /** Comparison with the user's training. Null if the item counts of either are missing. */
  trainingComparison: TrainingComparisonWithUser | null;
}

/** Estimates a player's battle stats from their public statistics, e.g. "2M - 25M"; "unk" if that isn't possible. */
export const estimateStatsFromProfile = ({ personalStats, level, rank }: OtherProfileKuvo): string =>
  StatsCalculator.calculateStats(personalStats?.criminalOffenses ?? null, level, personalStats?.networth ?? null, rank);

export function summarizeProfile(profile: OtherProfileKuvo, ownStats: OwnPersonalStatsModel | null): ProfileSummary {
  const otherUses = getUsedItemAndAwardCounts(profile);
  return {
    factionName: HtmlParser.fix(profile.factionName ?? ""),
    lastActionRelative: profile.lastActionRelative ?? "",
    estimate: estimateStatsFromProfile(profile),
    trainingComparison: ownStats && otherUses && compareTraining(otherUses, getOwnCountsForComparison(ownStats)),
  };
}
