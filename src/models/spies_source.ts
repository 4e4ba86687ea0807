import type { Field } from "./record.ts";

/** The website from which the app gets spied battle stats of other players. */
export type SpiesSource = "ovik" | "zendraStats";

/** A stored `SpiesSource`. A missing value is read as "ovik", an unknown one as "zendraStats". */
export const spiesSourceField: Field<SpiesSource> = {
  readField: (json, key) => (json.get(key) == null || json.get(key) === "ovik" ? "ovik" : "zendraStats"),
  convertFieldToJson: (value) => value,
  createValueForEmptyRecord: () => "ovik",
};
