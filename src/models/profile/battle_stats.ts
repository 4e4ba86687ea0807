import type { JsonObject } from "../../utils/exact_json.ts";
import { guard, guarded } from "../guarded.ts";
import { int, listOf, maybe, needed, or, type RecordOf, real, record, text } from "../record.ts";

/** The percentages in an effect's text: "+10% to strength". */
const percentages = /(\+|-)([0-9]+)%/g;

const percentagesIn = (effect: string) =>
  [...effect.matchAll(percentages)].map(([, sign, digits]) => ({
    sign: sign!,
    percent: BigInt(digits!) > 0x7fffffffffffffffn ? 0 : Number(digits),
  }));

export const BattleStatModifier = guarded(
  "BattleStatModifier",
  record({ effect: or(text, ""), value: or(real, 0), type: or(text, "") }),
);
export type BattleStatModifier = RecordOf<typeof BattleStatModifier>;

const statFields = record({ value: needed(int), modifier: needed(int), modifiers: maybe(listOf(BattleStatModifier)) });
export type BattleStat = RecordOf<typeof statFields>;

export const BattleStat = {
  ...guarded("BattleStat", statFields, () => ({ value: 0, modifier: 0, modifiers: null })),

  /** From the older reply, which tells the modifiers in free texts. */
  legacy(value: number, modifier: number, infos: string[]): BattleStat {
    const modifiers = infos
      .flatMap(percentagesIn)
      .map(({ sign, percent }) => ({ effect: `${sign}${percent}%`, value: percent, type: "legacy" }));
    return { value, modifier, modifiers: modifiers.length > 0 ? modifiers : null };
  },

  /** The sum of what the effects add and take. */
  totalModifierPercent: (stat: BattleStat | null): number =>
    (stat?.modifiers ?? [])
      .flatMap(({ effect }) => percentagesIn(effect))
      .reduce((sum, { sign, percent }) => (sign === "-" ? sum - percent : sum + percent), 0),

  effectiveValue: (stat: BattleStat | null): number =>
    stat ? stat.value + (stat.value * BattleStat.totalModifierPercent(stat)) / 100 : 0,
};

const fields = record({
  strength: maybe(BattleStat),
  defense: maybe(BattleStat),
  speed: maybe(BattleStat),
  dexterity: maybe(BattleStat),
  total: maybe(int),
});

/** What the player really fights with. */
export function effectiveStats({ strength, defense, speed, dexterity }: RecordOf<typeof fields>) {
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

function older(reply: JsonObject): RecordOf<typeof fields> {
  const stat = (name: string) => {
    const infos = reply.texts(`${name}_info`, []);
    const value = reply.int(name, null);
    return value === null ? null : BattleStat.legacy(value, reply.int(`${name}_modifier`, 0), infos);
  };
  return {
    strength: stat("strength"),
    defense: stat("defense"),
    speed: stat("speed"),
    dexterity: stat("dexterity"),
    total: reply.int("total", null),
  };
}

/** The four battle stats with what the game adds to them. */
export type BattleStats = RecordOf<typeof fields> & ReturnType<typeof effectiveStats>;

const withEffective = (stats: RecordOf<typeof fields>): BattleStats => ({ ...stats, ...effectiveStats(stats) });

export const BattleStats = {
  /** From the whole reply, in either of its forms. */
  fromJson(reply: JsonObject): BattleStats {
    const read = () => (reply.has("battlestats") ? fields.fromJson(reply.object("battlestats")) : older(reply));
    return withEffective(guard("BattleStats", read, fields.empty));
  },
  toJson: (stats: BattleStats) => fields.toJson(stats),
  empty: () => withEffective(fields.empty()),
};
