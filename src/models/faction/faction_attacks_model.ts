import { commonAttackFields } from "../chaining/common_attack_fields.ts";
import { anyAsText, int, mapOrEmptyList, missingIfInvalid, nullable, type RecordOf, real, record } from "../record.ts";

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
  // Treats invalid numbers as missing, because one of them must not make all attacks unreadable. The game may send some
  // numbers as text.
  ...missingIfInvalid({
    chain: nullable(int),
    raid: nullable(int),
    ranked_war: nullable(int),
    respect_gain: nullable(real),
    respect_loss: nullable(real),
    modifiers: nullable(Modifiers),
  }),
});
export type FactionAttack = RecordOf<typeof FactionAttack>;

/** Recent attacks by and against the user's faction. */
export const FactionAttacksModel = record({ attacks: nullable(mapOrEmptyList(FactionAttack)) });
export type FactionAttacksModel = RecordOf<typeof FactionAttacksModel>;
