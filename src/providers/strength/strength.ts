import { find, the } from "../../config/registry.ts";
import { type StrengthTone, toneOf } from "../../services/strength_tone.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { clock } from "../../utils/clock.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { battleStats, type Spy } from "../spies/spy.ts";

/** What a list holds of somebody, beside what the app's own stores know of them. */
export interface Known {
  playerId: number;
  playerName?: string | null;
  /** "2M - 25M", as the app judges from the game's public figures; empty or "unk": it can't. */
  estimate?: string;
}

/** How strong somebody is: the one answer for cards, their order, filters and what is shared. */
export interface Strength {
  from: "spy" | "battleScore" | "estimate" | "nowhere";
  /** "1.5M", "~12.5M", "2M - 25M"; empty: nobody knows. */
  text: string;
  /** The same as a number; 0: unknown. */
  value: number;
  /** None for an estimate: its band is too wide to tell. */
  tone: StrengthTone | null;
  /** One of the four stats is missing in it. */
  isPartial: boolean;
  /** The battle score stands in for a spy of so many months. */
  oldSpyMonths: number | null;
}

/** Who looks, and what they want to see. Made once for a whole list. */
export interface Beholder {
  total: number;
  prefersScores: boolean;
  /** From this age on a battle score replaces a spy; 0: never. */
  overrideMonths: number;
  now: number;
}

export const beholder = (): Beholder => {
  const { preferFFScouterOverEstimated: prefersScores, ffsOverrideSpyMonths: overrideMonths } = the("SettingsProvider");
  return { total: UserHelper.totalStats, prefersScores, overrideMonths, now: clock.seconds() };
};

/** The bands of the app's own estimate, from the weakest, each with the number that stands for it. */
export const estimateBands: readonly (readonly [text: string, value: number])[] = [
  ["< 2k", 2_000],
  ["2k - 25k", 25_000],
  ["20k - 250k", 250_000],
  ["200k - 2.5M", 2_500_000],
  ["2M - 25M", 25_000_000],
  ["20M - 250M", 200_000_000],
  ["> 200M", 250_000_000],
];
const estimates = new Map(estimateBands);
/** 0: it says nothing. */
export const estimateValue = (estimate: string): number => estimates.get(estimate) ?? 0;

const monthSeconds = 30 * 86_400;

/** The total that was seen, or what is known of it. */
export const seenTotal = (spy: Spy) =>
  Math.max(
    spy.total.value,
    battleStats.reduce((sum, stat) => sum + Math.max(0, spy[stat].value), 0),
  );

const unknown: Strength = {
  from: "nowhere",
  text: "",
  value: 0,
  tone: null,
  isPartial: false,
  oldSpyMonths: null,
};

/** A spy counts most, then the battle score for those who prefer it, then the app's own estimate. */
export function strengthOf({ playerId, playerName, estimate = "" }: Known, by: Beholder = beholder()): Strength {
  const score = by.prefersScores ? find("FFScouterCacheController")?.get(playerId) : undefined;
  const spy = find("SpiesController")?.find(String(playerId), playerName ?? undefined);
  const seen = spy ? seenTotal(spy) : 0;
  const months = spy?.updated ? Math.trunc((by.now - spy.updated) / monthSeconds) : 0;
  const isOutdated = by.overrideMonths > 0 && months >= by.overrideMonths;

  if (spy && seen > 0 && !(score && isOutdated)) {
    const isPartial = battleStats.some((stat) => spy[stat].value === -1);
    return {
      ...unknown,
      from: "spy",
      text: formatBigNumbers(seen),
      value: seen,
      tone: toneOf(seen, by.total),
      isPartial,
    };
  }
  if (score) {
    const value = score.estimate ?? 0;
    const oldSpyMonths = seen > 0 ? months : null;
    const text = `~${score.displayText}`;
    return { ...unknown, from: "battleScore", text, value, tone: toneOf(value, by.total), oldSpyMonths };
  }
  const value = estimateValue(estimate);
  return value > 0 ? { ...unknown, from: "estimate", text: estimate, value } : unknown;
}

const tierOf = { spy: 0, battleScore: 1, estimate: 1, nowhere: 2 } as const;
/** Who was spied stands before who is estimated, and of whom nothing is known last. */
export const strengthTier = ({ from }: Strength): number => tierOf[from];

/** No fight pays for more, though the service estimates it. */
export const mostFairFight = 3;

/** How fair a fight would be, by the player's own attacks (-1: none) or else by the battle score; -1: unknown. */
export function fairFightOf(playerId: number, known: number, { prefersScores } = beholder()): number {
  if (known !== -1 || !prefersScores) return known;
  return find("FFScouterCacheController")?.get(playerId)?.fairFight ?? -1;
}
