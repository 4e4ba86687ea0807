import { enumField } from "../enum_values.ts";
import { asIs, asText, int, maybe } from "../record.ts";
import { resultValues } from "./attack_result.ts";

/** Who attacked whom, when and with what outcome: the same in the player's attacks and in the faction's. */
export const attackSides = {
  timestamp_started: maybe(int),
  timestamp_ended: maybe(int),
  /** A number, or an empty text for an anonymous attacker. */
  attacker_id: asIs,
  attacker_name: maybe(asText),
  attacker_faction: asIs,
  attacker_factionname: maybe(asText),
  defender_id: maybe(int),
  defender_name: maybe(asText),
  defender_faction: maybe(int),
  defender_factionname: maybe(asText),
  result: enumField(resultValues),
  stealthed: maybe(int),
};
