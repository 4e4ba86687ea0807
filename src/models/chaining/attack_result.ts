import { EnumValues } from "../enum_values.ts";

export type Result =
  "ARRESTED" | "ASSIST" | "ATTACKED" | "ESCAPE" | "HOSPITALIZED" | "LOST" | "MUGGED" | "SPECIAL" | "STALEMATE";

/** How an attack ended, by the game's text. */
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
