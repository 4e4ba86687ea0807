import { attackSides } from "../chaining/attack_sides.ts";
import { int, mapOrNone, maybe, type RecordOf, real, record, text } from "../record.ts";

const Modifiers = record({
  fair_fight: maybe(real),
  war: maybe(real),
  retaliation: maybe(real),
  group_attack: maybe(real),
  overseas: maybe(real),
  chain_bonus: maybe(real),
});

export const FactionAttack = record({
  code: maybe(text),
  ...attackSides,
  respect: maybe(real),
  chain: maybe(int),
  raid: maybe(int),
  ranked_war: maybe(int),
  respect_gain: maybe(real),
  respect_loss: maybe(real),
  modifiers: maybe(Modifiers),
});
export type FactionAttack = RecordOf<typeof FactionAttack>;

/** The recent attacks by and on the player's faction. */
export const FactionAttacksModel = record({ attacks: maybe(mapOrNone(FactionAttack)) });
export type FactionAttacksModel = RecordOf<typeof FactionAttacksModel>;
