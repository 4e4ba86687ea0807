import { EnumValues } from "../enum_values.ts";

/** How an attack ended. "LOST" and "STALEMATE" mean that the attacker didn't win. */
export type Result =
  "ARRESTED" | "ASSIST" | "ATTACKED" | "ESCAPE" | "HOSPITALIZED" | "LOST" | "MUGGED" | "SPECIAL" | "STALEMATE";

/** The game's texts for the results of attacks. */
export const resultValues = new EnumValues<Result>([
  ["Arrested", "ARRESTED"],
  ["Assist", "ASSIST"],
  ["Attacked", "ATTACKED"],
  ["Escape", "ESCAPE"],
  ["Hospitalized", "HOSPITALIZED"],
  ["Lost", "LOST"],
  ["Mugged", "MUGGED"],
  ["Special", "SPECIAL"],
  ["Stalemate", "STALEMATE"],
]);
