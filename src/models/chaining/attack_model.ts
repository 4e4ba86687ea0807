import {
  anyAsText,
  type Field,
  int,
  mapTypeAcceptingEmptyList,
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
    const number = typeof value === "string" && value.trim() ? Number(value) : real.readValueOrUndefined(value);
    return number !== undefined && Number.isFinite(number) ? number : 1;
  },
  convertFieldToJson: real.writeValue,
  createValueForEmptyRecord: () => 1,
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
  readValueOrUndefined: (value) => (typeof value === "string" ? value : real.readValueOrUndefined(value)),
  writeValue: (value) => (typeof value === "string" ? value : Number.isInteger(value) ? value : real.writeValue(value)),
};

/** A recent fight between the user and another player, either of whom may be the attacker. */
export const Attack = record({
  code: nullable(anyAsText),
  ...commonAttackFields,
  respect_gain: nullable(numberOrTextType),
  chain: nullable(int),
  modifiers: nullable(Modifiers),
  /** The user's opponent, even if the opponent attacked. `AttacksProvider` fills in this field and all that follow. */
  targetName: memoryOnly(() => ""),
  targetId: memoryOnly(() => ""),
  /** Whether the user was the attacker. */
  attackInitiated: memoryOnly(() => false),
  /** Whether the attacker won. */
  attackWon: memoryOnly(() => false),
  /** The opponent's level; -1 if unknown. */
  targetLevel: memoryOnly(() => -1),
  /** Whether the user won, for each recent fight with this opponent. */
  seriesResults: memoryOnly((): boolean[] => []),
});
export type Attack = RecordOf<typeof Attack>;

const attacksByIdType = mapTypeAcceptingEmptyList(Attack);
/** Sorts the attacks, because the game doesn't promise an order. */
const attacksNewestFirstType: typeof attacksByIdType = {
  ...attacksByIdType,
  readValueOrUndefined(value) {
    const attacks = attacksByIdType.readValueOrUndefined(value);
    return (
      attacks &&
      new Map([...attacks].sort(([, one], [, other]) => (other.timestampEnded ?? 0) - (one.timestampEnded ?? 0)))
    );
  },
};

/** The game's response with the user's recent fights by id, whoever attacked. The newest fight comes first. */
export const AttackModel = record({ attacks: nullable(attacksNewestFirstType) });
export type AttackModel = RecordOf<typeof AttackModel>;
