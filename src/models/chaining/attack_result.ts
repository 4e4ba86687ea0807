import { EnumValues } from "../enum_values.ts";

/** How an attack ended. */
export type Result =
  "ARRESTED" | "ASSIST" | "ATTACKED" | "ESCAPE" | "HOSPITALIZED" | "LOST" | "MUGGED" | "SPECIAL" | "STALEMATE";

/** Maps the game's texts to attack results, and back. */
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
