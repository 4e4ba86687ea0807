import { attackSides } from "../chaining/attack_sides.ts";
import { asText, int, lenient, mapOrNone, maybe, type RecordOf, real, record } from "../record.ts";

const Modifiers = record({
  fair_fight: maybe(real),
  war: maybe(real),
  retaliation: maybe(real),
  group_attack: maybe(real),
  overseas: maybe(real),
  chain_bonus: maybe(real),
});

export const FactionAttack = record({
  code: maybe(asText),
  ...attackSides,
  respect: maybe(real),
  // As among the player's own attacks, the game may send some as texts. One of them must not hide all attacks.
  ...lenient({
    chain: maybe(int),
    raid: maybe(int),
    ranked_war: maybe(int),
    respect_gain: maybe(real),
    respect_loss: maybe(real),
    modifiers: maybe(Modifiers),
  }),
});
export type FactionAttack = RecordOf<typeof FactionAttack>;

/** The recent attacks by and on the player's faction. */
export const FactionAttacksModel = record({ attacks: maybe(mapOrNone(FactionAttack)) });
export type FactionAttacksModel = RecordOf<typeof FactionAttacksModel>;
