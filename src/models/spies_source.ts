import type { Field } from "./record.ts";

/** The service from which spied battle stats come. */
export type SpiesSource = "ovik" | "zendraStats";

/** Every value other than "ovik" means "zendraStats"; a missing one means "ovik". */
export const spiesSourceField: Field<SpiesSource> = {
  readField: (json, key) => (json.get(key) == null || json.get(key) === "ovik" ? "ovik" : "zendraStats"),
  writeField: (value) => value,
  createEmptyValue: () => "ovik",
};
