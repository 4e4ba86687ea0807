import type { Field } from "./record.ts";

/** Where spied battle stats come from. */
export type SpiesSource = "ovik" | "zendraStats";

/** Everything but a missing value and "ovik" counts as the other source. */
export const spiesSourceField: Field<SpiesSource> = {
  read: (json, key) => (json.get(key) == null || json.get(key) === "ovik" ? "ovik" : "zendraStats"),
  write: (value) => value,
  empty: () => "ovik",
};
