import { enumField } from "../enum_values.ts";
import { anyAsText, anyJsonOrNull, int, nullable } from "../record.ts";
import { resultValues } from "./attack_result.ts";

/** Fields that the user's attacks and the faction's attacks have in common: both players, the times and the result. */
export const commonAttackFields = {
  timestamp_started: nullable(int),
  timestamp_ended: nullable(int),
  /** The attacker's id, or an empty text for an anonymous attacker. */
  attacker_id: anyJsonOrNull,
  attacker_name: nullable(anyAsText),
  attacker_faction: anyJsonOrNull,
  attacker_factionname: nullable(anyAsText),
  defender_id: nullable(int),
  defender_name: nullable(anyAsText),
  defender_faction: nullable(int),
  defender_factionname: nullable(anyAsText),
  result: enumField(resultValues),
  stealthed: nullable(int),
};
