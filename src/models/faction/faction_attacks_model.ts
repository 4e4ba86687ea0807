import { commonAttackFields } from "../chaining/common_attack_fields.ts";
import {
  anyAsText,
  int,
  makeFieldsIgnoreInvalidValues,
  mapTypeAcceptingEmptyList,
  nullable,
  type RecordOf,
  real,
  record,
} from "../record.ts";

const Modifiers = record({
  fair_fight: nullable(real),
  war: nullable(real),
  retaliation: nullable(real),
  group_attack: nullable(real),
  overseas: nullable(real),
  chain_bonus: nullable(real),
});

export const FactionAttack = record({
  code: nullable(anyAsText),
  ...commonAttackFields,
  respect: nullable(real),
  // Treats invalid values in the following fields as missing. Otherwise one number that the game sends as text would
  // make all attacks unreadable.
  ...makeFieldsIgnoreInvalidValues({
    chain: nullable(int),
    raid: nullable(int),
    ranked_war: nullable(int),
    respect_gain: nullable(real),
    respect_loss: nullable(real),
    modifiers: nullable(Modifiers),
  }),
});
export type FactionAttack = RecordOf<typeof FactionAttack>;

/** The game's response with the recent attacks by and against the user's faction, by id. */
export const FactionAttacksModel = record({ attacks: nullable(mapTypeAcceptingEmptyList(FactionAttack)) });
export type FactionAttacksModel = RecordOf<typeof FactionAttacksModel>;
