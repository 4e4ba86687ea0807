import { resultValues } from "../chaining/attack_result.ts";
import { enumField } from "../enum_values.ts";
import { asIs, int, mapOf, maybe, type RecordOf, real, record, text } from "../record.ts";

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
  timestamp_started: maybe(int),
  timestamp_ended: maybe(int),
  /** A number, or an empty text for an anonymous attacker. */
  attacker_id: asIs,
  attacker_name: maybe(text),
  attacker_faction: asIs,
  attacker_factionname: maybe(text),
  defender_id: maybe(int),
  defender_name: maybe(text),
  defender_faction: maybe(int),
  defender_factionname: maybe(text),
  result: enumField(resultValues),
  stealthed: maybe(int),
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
export const FactionAttacksModel = record({ attacks: maybe(mapOf(FactionAttack)) });
export type FactionAttacksModel = RecordOf<typeof FactionAttacksModel>;
