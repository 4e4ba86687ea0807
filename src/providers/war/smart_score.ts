import type { WarSettings, WarWeightKey } from "../../models/chaining/war_settings.ts";
import { type BattleStatName, battleStatNames } from "../spies/spy.ts";
import { getHospitalSecondsLeft, type MemberData } from "./member_data.ts";

/** Values that differ between members by orders of magnitude. The score compares them on a logarithmic scale. */
export type LogScaleAttribute = "Stats" | "Estimated" | "Str" | "Def" | "Spd" | "Dex" | "Hospital";

export interface AttributeRange {
  /** The lower end of the range on the logarithmic scale, in powers of ten. */
  rangeStartLog10: number;
  /** The upper end, at least `minLogRangeWidth` above the lower one. */
  rangeEndLog10: number;
  lowestValue: number;
  highestValue: number;
  /** Number of members whose value is known. */
  knownMemberCount: number;
}
export type AttributeRanges = Readonly<Record<LogScaleAttribute, AttributeRange>>;

const toLogScale = (value: number) => Math.log10(value + 1);
const maxScoredHospitalSeconds = 360_000;
/** Minimum width of a range, in powers of ten. Without that, small differences would count as much as large ones. */
const minLogRangeWidth = 2;

function calculateRange(values: readonly number[]): AttributeRange {
  const knownValues = values.filter((value) => value > 0);
  if (knownValues.length === 0)
    return { rangeStartLog10: 0, rangeEndLog10: 10, lowestValue: 0, highestValue: 0, knownMemberCount: 0 };
  const [lowest, highest] = [Math.min(...knownValues), Math.max(...knownValues)];
  const min = toLogScale(lowest);
  return {
    rangeStartLog10: min,
    rangeEndLog10: Math.max(min + minLogRangeWidth, toLogScale(highest)),
    lowestValue: lowest,
    highestValue: highest,
    knownMemberCount: knownValues.length,
  };
}

const shortStatNames: Record<BattleStatName, "Str" | "Spd" | "Def" | "Dex"> = {
  strength: "Str",
  speed: "Spd",
  defense: "Def",
  dexterity: "Dex",
};
const getSpiedStatOrMinusOne = ({ spy }: MemberData, stat: BattleStatName) => spy?.[stat].value ?? -1;

export function calculateAttributeRanges(members: readonly MemberData[]): AttributeRanges {
  const rangesByStat = Object.fromEntries(
    battleStatNames.map((stat) => [
      shortStatNames[stat],
      calculateRange(members.map((member) => getSpiedStatOrMinusOne(member, stat))),
    ]),
  ) as Record<"Str" | "Spd" | "Def" | "Dex", AttributeRange>;
  return {
    Stats: calculateRange(members.map(({ spiedTotalOrBattleScore }) => spiedTotalOrBattleScore)),
    Estimated: calculateRange(members.map(({ estimatedTotalStats }) => estimatedTotalStats)),
    ...rangesByStat,
    Hospital: {
      rangeStartLog10: 0,
      rangeEndLog10: toLogScale(maxScoredHospitalSeconds),
      lowestValue: 0,
      highestValue: maxScoredHospitalSeconds,
      knownMemberCount: members.length,
    },
  };
}

export type ScorePartName =
  "Level" | "Life" | "Fair Fight" | "Hospital" | "Stats" | "Estimated Stats" | "Str" | "Def" | "Spd" | "Dex";

interface AttributeRangesAndTime {
  ranges: AttributeRanges;
  nowSeconds: number;
}

/** Rates one attribute of a member from 0 to 1, or null if the attribute is unknown. */
type ScoreFunction = (member: MemberData, context: AttributeRangesAndTime) => number | null;

const createRangeScoreFunction =
  (attribute: LogScaleAttribute, value: (member: MemberData, now: number) => number): ScoreFunction =>
  (member, { ranges, nowSeconds }) => {
    const memberValue = value(member, nowSeconds);
    const { rangeStartLog10: min, rangeEndLog10: max } = ranges[attribute];
    return memberValue > 0 ? (Math.min(max, Math.max(min, toLogScale(memberValue))) - min) / (max - min) : null;
  };

/** For each part of the score, the setting that holds its weight, and the function that rates a member. */
const weightKeysAndScoreFunctions: Record<ScorePartName, [WarWeightKey, ScoreFunction]> = {
  Level: ["weightLevel", ({ member: { level } }) => (level === null ? null : Math.min(level, 100) / 100)],
  Life: [
    "weightLife",
    ({ member: { lifeCurrent, lifeMaximum } }) => (lifeMaximum >= 1 ? Math.max(0, lifeCurrent) / lifeMaximum : null),
  ],
  "Fair Fight": ["weightFairFight", ({ fairFight }) => (fairFight >= 1 ? (Math.min(fairFight, 3) - 1) / 2 : null)],
  Hospital: [
    "weightHospitalTime",
    // Gives the lowest value to a member who is about to leave hospital, and no value to members who aren't in
    // hospital.
    (member, context) =>
      member.member.status.state === "Hospital" ? (calculateHospitalScore(member, context) ?? 0) : null,
  ],
  Stats: ["weightStats", createRangeScoreFunction("Stats", ({ spiedTotalOrBattleScore }) => spiedTotalOrBattleScore)],
  "Estimated Stats": [
    "weightEstimatedStats",
    createRangeScoreFunction("Estimated", ({ estimatedTotalStats }) => estimatedTotalStats),
  ],
  Str: ["weightStrength", createRangeScoreFunction("Str", (member) => getSpiedStatOrMinusOne(member, "strength"))],
  Def: ["weightDefense", createRangeScoreFunction("Def", (member) => getSpiedStatOrMinusOne(member, "defense"))],
  Spd: ["weightSpeed", createRangeScoreFunction("Spd", (member) => getSpiedStatOrMinusOne(member, "speed"))],
  Dex: ["weightDexterity", createRangeScoreFunction("Dex", (member) => getSpiedStatOrMinusOne(member, "dexterity"))],
};
const calculateHospitalScore = createRangeScoreFunction("Hospital", ({ member }, now) =>
  getHospitalSecondsLeft(member, now),
);

export const scorePartNames = Object.keys(weightKeysAndScoreFunctions) as ScorePartName[];
export const getWeightKey = (part: ScorePartName): WarWeightKey => weightKeysAndScoreFunctions[part][0];

/** The number of points that each part adds to a member's score, and their sum, by which the list can be sorted. */
export type SmartScore = Readonly<Record<ScorePartName, number>> & { readonly total: number };

export function calculateSmartScore(
  member: MemberData,
  settings: WarSettings,
  context: AttributeRangesAndTime,
): SmartScore {
  const score = { total: 0 } as Record<ScorePartName | "total", number>;
  for (const part of scorePartNames) {
    const [name, calculateScore] = weightKeysAndScoreFunctions[part];
    const weight = settings[name];
    const value = weight === 0 ? null : calculateScore(member, context);
    // A negative weight gives more points to lower values.
    score[part] = value === null ? 0 : weight < 0 ? (1 - value) * -weight : value * weight;
    score.total += score[part];
  }
  return score;
}
