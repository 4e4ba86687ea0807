import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import type { OwnPersonalStatsModel } from "../../models/profile/own_personal_stats_model.ts";
import { StatsCalculator } from "../../services/stats_calculator.ts";
import type { StrengthTone } from "../../services/strength_tone.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";

/** Somebody's count beside the player's own. */
export interface Compared {
  /** Theirs less the player's. */
  difference: number;
  /** Null: no difference that would tell anything. */
  tone: StrengthTone | null;
}

/** How much somebody has trained, by what they have used. */
export interface Training {
  xanax: Compared;
  refills: Compared;
  enhancers: Compared;
  cans: Compared;
  /** Null: nobody has said how many they have. */
  awards: Compared | null;
  /** How likely they use the gym that is closed to who takes many drugs; null: they have taken too many. */
  gymLock: StrengthTone | null;
  taken: { xanax: number; ecstasy: number; lsd: number };
}

/** What somebody has used so far, as the game counts it. */
export interface Uses {
  xanax: number;
  refills: number;
  enhancers: number;
  cans: number;
  ecstasy: number;
  lsd: number;
  /** Null: not known. */
  awards: number | null;
}

export function usesOf({ personalStats, awards }: Pick<OtherProfileKuvo, "personalStats" | "awards">): Uses | null {
  if (!personalStats) return null;
  const { xanax, ecstasy, lsd, energyRefills, statEnhancers, energyDrinks } = personalStats;
  return { xanax, ecstasy, lsd, refills: energyRefills, enhancers: statEnhancers, cans: energyDrinks, awards };
}

export const ownUses = ({ personalstats: own }: OwnPersonalStatsModel): Uses => ({
  xanax: own?.xantaken ?? 0,
  refills: own?.refills ?? 0,
  enhancers: own?.statenhancersused ?? 0,
  cans: own?.energydrinkused ?? 0,
  ecstasy: 0,
  lsd: 0,
  awards: UserHelper.awards,
});

const compared = (theirs: number, own: number, margin: number): Compared => {
  const difference = theirs - own;
  return { difference, tone: difference > margin ? "red" : difference < -margin ? "green" : "orange" };
};

export function compareUses(theirs: Uses, own: Uses): Training {
  const { xanax, ecstasy, lsd } = theirs;
  const enhancers = compared(theirs.enhancers, own.enhancers, 0);
  return {
    xanax: compared(xanax, own.xanax, 10),
    refills: compared(theirs.refills, own.refills, 10),
    enhancers: enhancers.difference === 0 ? { difference: 0, tone: null } : enhancers,
    cans: compared(theirs.cans, own.cans, 0),
    awards: theirs.awards === null ? null : compared(theirs.awards, own.awards ?? 0, 0),
    gymLock: xanax + ecstasy > 150 ? null : lsd <= 50 ? "green" : lsd < 100 ? "orange" : "red",
    taken: { xanax, ecstasy, lsd },
  };
}

/** What the game tells everybody of a player, as far as it says how strong they are. */
export interface PublicFigures {
  factionName: string;
  /** "5 minutes ago" */
  lastAction: string;
  /** "2M - 25M"; "unk": it can't be told. */
  estimate: string;
  /** Null: the player's own figures are missing. */
  training: Training | null;
}

export const estimateOf = ({ personalStats, level, rank }: OtherProfileKuvo): string =>
  StatsCalculator.calculateStats(personalStats?.criminalOffenses ?? null, level, personalStats?.networth ?? null, rank);

export function publicFiguresOf(profile: OtherProfileKuvo, own: OwnPersonalStatsModel | null): PublicFigures {
  const theirs = usesOf(profile);
  return {
    factionName: HtmlParser.fix(profile.factionName ?? ""),
    lastAction: profile.lastActionRelative ?? "",
    estimate: estimateOf(profile),
    training: own && theirs && compareUses(theirs, ownUses(own)),
  };
}
