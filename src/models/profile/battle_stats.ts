import type { JsonObject } from "../../utils/exact_json.ts";
import { int, listOf, nullable, type RecordOf, real, record, required, text, withDefault } from "../record.ts";
import { readOrFallback, recordWithFallback } from "../with_fallback.ts";

/** Matches percentages such as "+10%" in the text that describes a modifier. */
const percentagePattern = /(\+|-)([0-9]+)%/g;

const parseSignedPercentages = (effect: string) =>
  [...effect.matchAll(percentagePattern)].map(([, sign, digits]) => ({
    sign: sign!,
    percent: BigInt(digits!) > 0x7fffffffffffffffn ? 0 : Number(digits),
  }));

export const BattleStatModifier = recordWithFallback(
  "BattleStatModifier",
  record({ effect: withDefault(text, ""), value: withDefault(real, 0), type: withDefault(text, "") }),
);
export type BattleStatModifier = RecordOf<typeof BattleStatModifier>;

const battleStatRecord = record({
  value: required(int),
  modifier: required(int),
  modifiers: nullable(listOf(BattleStatModifier)),
});
export type BattleStat = RecordOf<typeof battleStatRecord>;

export const BattleStat = {
  ...recordWithFallback("BattleStat", battleStatRecord, () => ({ value: 0, modifier: 0, modifiers: null })),

  /** Creates a stat from the values in the old response format, which describes the modifiers in free text. */
  legacy(value: number, modifier: number, modifierTexts: string[]): BattleStat {
    const modifiers = modifierTexts
      .flatMap(parseSignedPercentages)
      .map(({ sign, percent }) => ({ effect: `${sign}${percent}%`, value: percent, type: "legacy" }));
    return { value, modifier, modifiers: modifiers.length > 0 ? modifiers : null };
  },

  /** Returns the sum of the percentages by which the modifiers raise or lower the stat. */
  totalModifierPercent: (stat: BattleStat | null): number =>
    (stat?.modifiers ?? [])
      .flatMap(({ effect }) => parseSignedPercentages(effect))
      .reduce((sum, { sign, percent }) => (sign === "-" ? sum - percent : sum + percent), 0),

  effectiveValue: (stat: BattleStat | null): number =>
    stat ? stat.value + (stat.value * BattleStat.totalModifierPercent(stat)) / 100 : 0,
};

const battleStatsRecord = record({
  strength: nullable(BattleStat),
  defense: nullable(BattleStat),
  speed: nullable(BattleStat),
  dexterity: nullable(BattleStat),
  total: nullable(int),
});

/** Returns the battle stats with all modifiers applied, and each stat's total modifier in percent. */
export function getEffectiveStatsAndModifiers({
  strength,
  defense,
  speed,
  dexterity,
}: RecordOf<typeof battleStatsRecord>) {
  const effectiveStrength = BattleStat.effectiveValue(strength);
  const effectiveDefense = BattleStat.effectiveValue(defense);
  const effectiveSpeed = BattleStat.effectiveValue(speed);
  const effectiveDexterity = BattleStat.effectiveValue(dexterity);
  return {
    effectiveStrength,
    effectiveDefense,
    effectiveSpeed,
    effectiveDexterity,
    effectiveTotal: effectiveStrength + effectiveDefense + effectiveSpeed + effectiveDexterity,
    strengthModifierPercent: BattleStat.totalModifierPercent(strength),
    defenseModifierPercent: BattleStat.totalModifierPercent(defense),
    speedModifierPercent: BattleStat.totalModifierPercent(speed),
    dexterityModifierPercent: BattleStat.totalModifierPercent(dexterity),
  };
}

function readOldFormatStats(reply: JsonObject): RecordOf<typeof battleStatsRecord> {
  const readStat = (name: string) => {
    const modifierTexts = reply.textList(`${name}_info`, []);
    const value = reply.int(name, null);
    return value === null ? null : BattleStat.legacy(value, reply.int(`${name}_modifier`, 0), modifierTexts);
  };
  return {
    strength: readStat("strength"),
    defense: readStat("defense"),
    speed: readStat("speed"),
    dexterity: readStat("dexterity"),
    total: reply.int("total", null),
  };
}

/** The user's four battle stats, with and without modifiers. */
export type BattleStats = RecordOf<typeof battleStatsRecord> & ReturnType<typeof getEffectiveStatsAndModifiers>;

const addEffectiveStats = (stats: RecordOf<typeof battleStatsRecord>): BattleStats => ({
  ...stats,
  ...getEffectiveStatsAndModifiers(stats),
});

export const BattleStats = {
  /** Reads the stats from the game's whole response, in the new or the old format. */
  fromJson(reply: JsonObject): BattleStats {
    const readStats = () =>
      reply.hasValue("battlestats")
        ? battleStatsRecord.fromJson(reply.object("battlestats"))
        : readOldFormatStats(reply);
    return addEffectiveStats(readOrFallback("BattleStats", readStats, battleStatsRecord.createEmptyRecord));
  },
  toJson: (stats: BattleStats) => battleStatsRecord.toJson(stats),
  createEmptyRecord: () => addEffectiveStats(battleStatsRecord.createEmptyRecord()),
};
