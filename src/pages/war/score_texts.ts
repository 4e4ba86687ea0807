import { getHospitalSecondsLeft, type MemberData } from "../../providers/war/member_data.ts";
import type { ScorePartName } from "../../providers/war/smart_score.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { formatMinutes } from "../../widgets/list_sheet/range_row.tsx";

/** Formats a number as "3", "10.0k" or "2.4B". */
export const formatCompact = (value: number): string => formatBigNumbers(value).replace("K", "k");

/** Formats a weight from -1 to 1 as a percentage, e.g. "-30%". */
export const formatWeightPercent = (weight: number): string => `${Math.round(weight * 100)}%`;

export function getImportanceLabel(weight: number): string {
  const absoluteWeight = Math.abs(weight);
  return absoluteWeight < 0.25 ? "Low" : absoluteWeight < 0.5 ? "Moderate" : absoluteWeight < 0.75 ? "High" : "Extreme";
}

const unknownValueText = "Unk";
const formatIfKnown = (value = 0) => (value > 0 ? formatCompact(value) : unknownValueText);

/** For each part of the smart score: its name, its label, and a function that formats the member's value. */
const factorLabelsAndFormatters: readonly [
  ScorePartName,
  string,
  (memberData: MemberData, nowSeconds: number) => string,
][] = [
  [
    "Life",
    "Life",
    ({ member: { lifeCurrent, lifeMaximum } }) =>
      lifeMaximum >= 1 ? `${lifeCurrent}/${lifeMaximum}` : unknownValueText,
  ],
  [
    "Hospital",
    "Hosp",
    ({ member }, nowSeconds) => formatMinutes(Math.floor(getHospitalSecondsLeft(member, nowSeconds) / 60)),
  ],
  ["Fair Fight", "FF", ({ fairFight }) => (fairFight < 0 ? unknownValueText : fairFight.toFixed(2))],
  ["Level", "Lvl", ({ member: { level } }) => String(level ?? unknownValueText)],
  ["Stats", "Stats", ({ spiedTotalOrBattleScore }) => formatIfKnown(spiedTotalOrBattleScore)],
  [
    "Estimated Stats",
    "Est",
    ({ member: { statsEstimated: estimateBand }, estimatedTotalStats }) =>
      /\d/.test(estimateBand) ? estimateBand : formatIfKnown(estimatedTotalStats),
  ],
  ["Str", "Str", ({ spy }) => formatIfKnown(spy?.strength.value)],
  ["Def", "Def", ({ spy }) => formatIfKnown(spy?.defense.value)],
  ["Spd", "Spd", ({ spy }) => formatIfKnown(spy?.speed.value)],
  ["Dex", "Dex", ({ spy }) => formatIfKnown(spy?.dexterity.value)],
];

export interface ScoreFactor {
  factorName: ScorePartName;
  /** Label and value, e.g. "Life: 250/900". */
  labelAndValue: string;
  isValueKnown: boolean;
}

/** Returns a member's values for all parts of the smart score that have a weight. */
export const getScoreFactors = (
  memberData: MemberData,
  weightedParts: readonly ScorePartName[],
  nowSeconds: number,
): ScoreFactor[] =>
  factorLabelsAndFormatters
    .filter(([part]) => weightedParts.includes(part))
    .map(([part, name, formatValue]) => {
      const value = formatValue(memberData, nowSeconds);
      return { factorName: part, labelAndValue: `${name}: ${value}`, isValueKnown: value !== unknownValueText };
    });
