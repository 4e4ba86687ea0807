import type { JsonObject, Writable } from "../../utils/exact_json.ts";
import { guard, guarded } from "../guarded.ts";
import { int, listOf, maybe, needed, or, type RecordOf, real, record, text } from "../record.ts";

/** Percentages in an effect's text: "+10% to strength". */
const percentages = /(\+|-)([0-9]+)(%)/g;

const whole = (digits: string) => (BigInt(digits) > 0x7fffffffffffffffn ? 0 : Number(digits));

export const BattleStatModifier = guarded(
  "BattleStatModifier",
  record({ effect: or(text, ""), value: or(real, 0), type: or(text, "") }),
);
export type BattleStatModifier = RecordOf<typeof BattleStatModifier>;

const fields = record({
  value: needed(int),
  modifier: needed(int),
  modifiers: maybe(listOf(BattleStatModifier)),
});

export const BattleStat = guarded("BattleStat", fields, () => ({ value: 0, modifier: 0, modifiers: null }));
export type BattleStat = RecordOf<typeof fields>;

/** A stat from the older flat reply, whose modifiers are free texts. */
export function legacyBattleStat(value: number, modifier: number, infos: string[]): BattleStat {
  const modifiers = infos.flatMap((info) =>
    [...info.matchAll(percentages)].map(([, sign, digits]) => {
      const number = whole(digits!);
      return { effect: `${sign}${number}%`, value: number, type: "legacy" };
    }),
  );
  return { value, modifier, modifiers: modifiers.length > 0 ? modifiers : null };
}

/** The sum of the percentages that act on the stat. */
export function totalModifierPercent(stat: BattleStat | null): number {
  let sum = 0;
  for (const { effect } of stat?.modifiers ?? []) {
    for (const [, sign, digits] of effect.matchAll(percentages)) sum += (sign === "-" ? -1 : 1) * whole(digits!);
  }
  return sum;
}

export const effectiveValue = (stat: BattleStat | null): number =>
  stat ? stat.value + (stat.value * totalModifierPercent(stat)) / 100 : 0;

const stats = ["strength", "defense", "speed", "dexterity"] as const;

/** The four battle stats with what the game adds to them. */
export class BattleStats {
  strength: BattleStat | null = null;
  defense: BattleStat | null = null;
  speed: BattleStat | null = null;
  dexterity: BattleStat | null = null;
  total: number | null = null;

  /** From the whole reply, in either of its forms. */
  static fromJson(json: JsonObject): BattleStats {
    const read = () => {
      const result = new BattleStats();
      const nested = json.object("battlestats", null);
      if (nested) {
        for (const name of stats) result[name] = maybe(BattleStat).read(nested, name);
      } else {
        const infos = stats.map((name) => json.texts(`${name}_info`, []));
        stats.forEach((name, place) => {
          const value = json.int(name, null);
          if (value !== null) result[name] = legacyBattleStat(value, json.int(`${name}_modifier`, 0), infos[place]!);
        });
      }
      result.total = (nested ?? json).int("total", null);
      return result;
    };
    return guard("BattleStats", read, () => new BattleStats());
  }

  toJson(): Map<string, Writable> {
    const members = new Map<string, Writable>();
    for (const name of stats) members.set(name, this[name] && BattleStat.toJson(this[name]));
    return members.set("total", this.total);
  }

  get effectiveStrength() {
    return effectiveValue(this.strength);
  }
  get effectiveDefense() {
    return effectiveValue(this.defense);
  }
  get effectiveSpeed() {
    return effectiveValue(this.speed);
  }
  get effectiveDexterity() {
    return effectiveValue(this.dexterity);
  }
  get effectiveTotal() {
    return this.effectiveStrength + this.effectiveDefense + this.effectiveSpeed + this.effectiveDexterity;
  }
  get strengthModifierPercent() {
    return totalModifierPercent(this.strength);
  }
  get defenseModifierPercent() {
    return totalModifierPercent(this.defense);
  }
  get speedModifierPercent() {
    return totalModifierPercent(this.speed);
  }
  get dexterityModifierPercent() {
    return totalModifierPercent(this.dexterity);
  }
}
