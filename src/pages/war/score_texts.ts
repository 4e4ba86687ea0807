import { getHospitalSecondsLeft, type MemberData } from "../../providers/war/member_data.ts";
import type { ScorePart } from "../../providers/war/smart_score.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { formatMinutes } from "../../widgets/list_sheet/range_row.tsx";

/** "3", "10.0k", "2.4B" */
export const compact = (value: number): string => formatBigNumbers(value).replace("K", "k");

/** "-30%" */
export const percent = (weight: number): string => `${Math.round(weight * 100)}%`;

export function importance(weight: number): string {
  const size = Math.abs(weight);
  return size < 0.25 ? "Low" : size < 0.5 ? "Moderate" : size < 0.75 ? "High" : "Extreme";
}

const unknown = "Unk";
const ifKnown = (value = 0) => (value > 0 ? compact(value) : unknown);

/** What a part of the score looks at, in its own unit. */
const figures: readonly [ScorePart, string, (one: MemberData, now: number) => string][] = [
  [
    "Life",
    "Life",
    ({ member: { lifeCurrent, lifeMaximum } }) => (lifeMaximum >= 1 ? `${lifeCurrent}/${lifeMaximum}` : unknown),
  ],
  ["Hospital", "Hosp", ({ member }, now) => formatMinutes(Math.floor(getHospitalSecondsLeft(member, now) / 60))],
  ["Fair Fight", "FF", ({ fairFight }) => (fairFight < 0 ? unknown : fairFight.toFixed(2))],
  ["Level", "Lvl", ({ member: { level } }) => String(level ?? unknown)],
  ["Stats", "Stats", ({ totalStats }) => ifKnown(totalStats)],
  [
    "Estimated Stats",
    "Est",
    ({ member: { statsEstimated: band }, estimatedStats }) => (/\d/.test(band) ? band : ifKnown(estimatedStats)),
  ],
  ["Str", "Str", ({ spy }) => ifKnown(spy?.strength.value)],
  ["Def", "Def", ({ spy }) => ifKnown(spy?.defense.value)],
  ["Spd", "Spd", ({ spy }) => ifKnown(spy?.speed.value)],
  ["Dex", "Dex", ({ spy }) => ifKnown(spy?.dexterity.value)],
];

export interface Figure {
  part: ScorePart;
  /** "Life: 250/900" */
  text: string;
  isKnown: boolean;
}

/** What the weighted parts look at. */
export const figuresOf = (one: MemberData, weighted: readonly ScorePart[], now: number): Figure[] =>
  figures
    .filter(([part]) => weighted.includes(part))
    .map(([part, name, show]) => {
      const value = show(one, now);
      return { part, text: `${name}: ${value}`, isKnown: value !== unknown };
    });
