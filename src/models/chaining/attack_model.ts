import {
  anyAsText,
  type Field,
  int,
  mapOrEmptyList,
  memoryOnly,
  nullable,
  type RecordOf,
  real,
  record,
  type ValueType,
} from "../record.ts";
import { commonAttackFields } from "./common_attack_fields.ts";

/** A factor, which the game may send as text. Missing and invalid values count as 1. */
const attackFactorField: Field<number> = {
  readField(json, key) {
    const value = json.get(key) ?? null;
    const number = typeof value === "string" && value.trim() ? Number(value) : real.readValue(value);
    return number !== undefined && Number.isFinite(number) ? number : 1;
  },
  writeField: real.writeValue,
  createEmptyValue: () => 1,
};

const Modifiers = record({
  fair_fight: attackFactorField,
  war: attackFactorField,
  retaliation: attackFactorField,
  group_attack: attackFactorField,
  overseas: attackFactorField,
  chain_bonus: attackFactorField,
  warlord_bonus: attackFactorField,
});

const numberOrTextType: ValueType<number | string> = {
  typeName: "a number or a text",
  readValue: (value) => (typeof value === "string" ? value : real.readValue(value)),
  writeValue: (value) => (typeof value === "string" ? value : Number.isInteger(value) ? value : real.writeValue(value)),
};

/** One of the user's recent attacks. */
export const Attack = record({
  code: nullable(anyAsText),
  ...commonAttackFields,
  respect_gain: nullable(numberOrTextType),
  chain: nullable(int),
  modifiers: nullable(Modifiers),
  /**
   * The following fields are filled in by the attacks page: the opponent, who won, and the results of the whole series.
   */
  targetName: memoryOnly(() => ""),
  targetId: memoryOnly(() => ""),
  attackInitiated: memoryOnly(() => false),
  attackWon: memoryOnly(() => false),
  /** The target's level; -1 if unknown. */
  targetLevel: memoryOnly(() => -1),
  /** The results of all recent attacks between the user and this opponent; true means good for the user. */
  seriesResults: memoryOnly((): boolean[] => []),
});
export type Attack = RecordOf<typeof Attack>;

/** The user's recent attacks by id. */
export const AttackModel = record({ attacks: nullable(mapOrEmptyList(Attack)) });
export type AttackModel = RecordOf<typeof AttackModel>;
