import type { WarSettings, WarWeight } from "../../models/chaining/war_settings.ts";
import { type BattleStat, battleStats } from "../spies/spy.ts";
import { hospitalSeconds, type Scouted } from "./scouted.ts";

/** Values that differ between members by orders of magnitude. The score compares them on a logarithmic scale. */
export type RangedAttribute = "Stats" | "Estimated" | "Str" | "Def" | "Spd" | "Dex" | "Hospital";

export interface AttributeRange {
  /** The range on the logarithmic scale (powers of ten), with a minimum width. */
  min: number;
  max: number;
  lowest: number;
  highest: number;
  /** Number of members whose value is known. */
  count: number;
}
export type AttributeRanges = Readonly<Record<RangedAttribute, AttributeRange>>;

const power = (value: number) => Math.log10(value + 1);
const longestStay = 360_000;
/** Minimum width of a range, in powers of ten. Without that, small differences would count as much as large ones. */
const leastSpread = 2;

function rangeOf(values: readonly number[]): AttributeRange {
  const known = values.filter((value) => value > 0);
  if (known.length === 0) return { min: 0, max: 10, lowest: 0, highest: 0, count: 0 };
  const [lowest, highest] = [Math.min(...known), Math.max(...known)];
  const min = power(lowest);
  return { min, max: Math.max(min + leastSpread, power(highest)), lowest, highest, count: known.length };
}

const short: Record<BattleStat, "Str" | "Spd" | "Def" | "Dex"> = {
  strength: "Str",
  speed: "Spd",
  defense: "Def",
  dexterity: "Dex",
};
const seen = ({ spy }: Scouted, stat: BattleStat) => spy?.[stat].value ?? -1;

export function attributeRanges(members: readonly Scouted[]): AttributeRanges {
  const single = Object.fromEntries(
    battleStats.map((stat) => [short[stat], rangeOf(members.map((one) => seen(one, stat)))]),
  ) as Record<"Str" | "Spd" | "Def" | "Dex", AttributeRange>;
  return {
    Stats: rangeOf(members.map(({ total }) => total)),
    Estimated: rangeOf(members.map(({ estimated }) => estimated)),
    ...single,
    Hospital: { min: 0, max: power(longestStay), lowest: 0, highest: longestStay, count: members.length },
  };
}

export type ScorePart =
  "Level" | "Life" | "Fair Fight" | "Hospital" | "Stats" | "Estimated Stats" | "Str" | "Def" | "Spd" | "Dex";

interface Beside {
  ranges: AttributeRanges;
  now: number;
}

/** Returns a value from 0 to 1, or null if it is unknown. */
type Part = (one: Scouted, beside: Beside) => number | null;

const among =
  (attribute: RangedAttribute, value: (one: Scouted, now: number) => number): Part =>
  (one, { ranges, now }) => {
    const worth = value(one, now);
    const { min, max } = ranges[attribute];
    return worth > 0 ? (Math.min(max, Math.max(min, power(worth))) - min) / (max - min) : null;
  };

const parts: Record<ScorePart, [WarWeight, Part]> = {
  Level: ["weightLevel", ({ member: { level } }) => (level === null ? null : Math.min(level, 100) / 100)],
  Life: [
    "weightLife",
    ({ member: { lifeCurrent, lifeMaximum } }) => (lifeMaximum >= 1 ? Math.max(0, lifeCurrent) / lifeMaximum : null),
  ],
  "Fair Fight": ["weightFairFight", ({ fairFight }) => (fairFight >= 1 ? (Math.min(fairFight, 3) - 1) / 2 : null)],
  Hospital: [
    "weightHospitalTime",
    // A member who is about to leave hospital has the lowest value. Members who aren't in hospital have none.
    (one, beside) => (one.member.status.state === "Hospital" ? (stay(one, beside) ?? 0) : null),
  ],
  Stats: ["weightStats", among("Stats", ({ total }) => total)],
  "Estimated Stats": ["weightEstimatedStats", among("Estimated", ({ estimated }) => estimated)],
  Str: ["weightStrength", among("Str", (one) => seen(one, "strength"))],
  Def: ["weightDefense", among("Def", (one) => seen(one, "defense"))],
  Spd: ["weightSpeed", among("Spd", (one) => seen(one, "speed"))],
  Dex: ["weightDexterity", among("Dex", (one) => seen(one, "dexterity"))],
};
const stay = among("Hospital", ({ member }, now) => hospitalSeconds(member, now));

export const scoreParts = Object.keys(parts) as ScorePart[];
export const weightOf = (part: ScorePart): WarWeight => parts[part][0];

/** The number of points that each part adds to a member's score, and their total. */
export type SmartScore = Readonly<Record<ScorePart, number>> & { readonly total: number };

export function smartScore(one: Scouted, settings: WarSettings, beside: Beside): SmartScore {
  const score = { total: 0 } as Record<ScorePart | "total", number>;
  for (const part of scoreParts) {
    const [name, worth] = parts[part];
    const weight = settings[name];
    const value = weight === 0 ? null : worth(one, beside);
    // A negative weight gives more points to lower values.
    score[part] = value === null ? 0 : weight < 0 ? (1 - value) * -weight : value * weight;
    score.total += score[part];
  }
  return score;
}
