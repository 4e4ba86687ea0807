/**
 * Judges how strong other players are. Cards, sorting, filters and shared texts all use `getPlayerStrength`, which
 * returns the best data available: battle stats from a spy, else FFScouter's battle score (if the user prefers it),
 * else the app's own estimate from the player's public statistics. On a card, `<StatsLine>` shows the result.
 */
import { find, the } from "../../config/registry.ts";
import { getTotalStatsTone, type StrengthColor } from "../../services/strength_tone.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { clock } from "../../utils/clock.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { battleStatNames, type Spy } from "../spies/spy.ts";

/** A player whose strength is wanted, with the estimate if the caller has one. */
export interface PlayerWithEstimate {
  playerId: number;
  playerName?: string | null;
  /** Estimate from the player's public statistics, e.g. "2M - 25M"; empty or "unk" if there is none. */
  estimate?: string;
}

/** How strong a player is, by the best available source. Cards, sorting, filters and shared texts all use this. */
export interface PlayerStrength {
  source: "spy" | "battleScore" | "estimate" | "nowhere";
  /** Text to show, e.g. "1.5M", "~12.5M" or "2M - 25M"; empty if unknown. */
  displayText: string;
  /** Total of the battle stats; 0 if unknown. */
  totalStats: number;
  /** Colour that compares the player's strength with the user's. Null for an estimate, whose range is too wide. */
  tone: StrengthColor | null;
  /** Whether at least one of the four battle stats is unknown. */
  isPartial: boolean;
  /** Age in months of a spy that was ignored in favour of a newer battle score, else null. */
  ignoredSpyAgeMonths: number | null;
}

/** The user's own strength and settings, against which other players are judged. Create it once for a whole list. */
export interface OwnStatsAndPreferences {
  ownTotalStats: number;
  /** Whether the user prefers FFScouter's battle scores to the app's own estimates. */
  prefersBattleScoresToEstimates: boolean;
  /** A battle score replaces a spy that is at least this many months old; 0 means never. */
  scoreReplacesSpyAfterMonths: number;
  nowSeconds: number;
}

export const getOwnStatsAndPreferences = (): OwnStatsAndPreferences => {
  const { preferFFScouterOverEstimated: prefersScores, ffsOverrideSpyMonths: overrideMonths } = the("SettingsProvider");
  return {
    ownTotalStats: UserHelper.totalStats,
    prefersBattleScoresToEstimates: prefersScores,
    scoreReplacesSpyAfterMonths: overrideMonths,
    nowSeconds: clock.getEpochSeconds(),
  };
};

/** The ranges of the app's own estimate, weakest first, each with the number that represents it. */
export const estimatedStatsBandsAndValues: readonly (readonly [text: string, value: number])[] = [
  ["< 2k", 2_000],
  ["2k - 25k", 25_000],
  ["20k - 250k", 250_000],
  ["200k - 2.5M", 2_500_000],
  ["2M - 25M", 25_000_000],
  ["20M - 250M", 200_000_000],
  ["> 200M", 250_000_000],
];
const representativeStatsByBand = new Map(estimatedStatsBandsAndValues);
/** Returns the number that represents an estimate, or 0 if there is no estimate. */
export const getEstimateValue = (estimate: string): number => representativeStatsByBand.get(estimate) ?? 0;

const monthSeconds = 30 * 86_400;

/** Returns the spied total, or the sum of the known battle stats if that is higher. */
export const getSpiedTotal = (spy: Spy) =>
  Math.max(
    spy.total.value,
    battleStatNames.reduce((sum, stat) => sum + Math.max(0, spy[stat].value), 0),
  );

const unknownStrength: PlayerStrength = {
  source: "nowhere",
  displayText: "",
  totalStats: 0,
  tone: null,
  isPartial: false,
  ignoredSpyAgeMonths: null,
};

/**
 * Returns how strong a player is. A spied total comes first, then the battle score (if the user prefers it), then the
 * app's own estimate. A battle score also replaces a spy that is older than the user's limit.
 */
export function getPlayerStrength(
  { playerId, playerName, estimate = "" }: PlayerWithEstimate,
  context: OwnStatsAndPreferences = getOwnStatsAndPreferences(),
): PlayerStrength {
  const battleScore = context.prefersBattleScoresToEstimates
    ? find("FFScouterCacheController")?.get(playerId)
    : undefined;
  const spy = find("SpiesController")?.findSpy(String(playerId), playerName ?? undefined);
  const spiedTotal = spy ? getSpiedTotal(spy) : 0;
  const spyAgeMonths = spy?.updatedAt ? Math.trunc((context.nowSeconds - spy.updatedAt) / monthSeconds) : 0;
  const isOutdated = context.scoreReplacesSpyAfterMonths > 0 && spyAgeMonths >= context.scoreReplacesSpyAfterMonths;

  if (spy && spiedTotal > 0 && !(battleScore && isOutdated)) {
    const isPartial = battleStatNames.some((stat) => spy[stat].value === -1);
    return {
      ...unknownStrength,
      source: "spy",
      displayText: formatBigNumbers(spiedTotal),
      totalStats: spiedTotal,
      tone: getTotalStatsTone(spiedTotal, context.ownTotalStats),
      isPartial,
    };
  }
  if (battleScore) {
    const totalStats = battleScore.estimatedTotalStats ?? 0;
    const oldSpyMonths = spiedTotal > 0 ? spyAgeMonths : null;
    const displayText = `~${battleScore.displayText}`;
    return {
      ...unknownStrength,
      source: "battleScore",
      displayText,
      totalStats,
      tone: getTotalStatsTone(totalStats, context.ownTotalStats),
      ignoredSpyAgeMonths: oldSpyMonths,
    };
  }
  const totalStats = getEstimateValue(estimate);
  return totalStats > 0
    ? { ...unknownStrength, source: "estimate", displayText: estimate, totalStats }
    : unknownStrength;
}

const sourceRanksForSorting = { spy: 0, battleScore: 1, estimate: 1, nowhere: 2 } as const;
/** Returns the rank of the source for sorting: spied players first, then estimated ones, then unknown ones. */
export const getSourceRankForSorting = ({ source }: PlayerStrength): number => sourceRanksForSorting[source];

/** The highest fair fight bonus that the game gives. FFScouter may estimate more. */
export const maxFairFight = 3;

/**
 * Returns the fair fight bonus for attacking a player: the one from the user's last attacks (`fairFightOfAttacks`), or
 * else FFScouter's estimate if the user prefers that. -1 means unknown.
 */
export function getExactOrEstimatedFairFight(
  playerId: number,
  fairFightOfAttacks: number,
  { prefersBattleScoresToEstimates } = getOwnStatsAndPreferences(),
): number {
  if (fairFightOfAttacks !== -1 || !prefersBattleScoresToEstimates) return fairFightOfAttacks;
  return find("FFScouterCacheController")?.get(playerId)?.fairFight ?? -1;
}
