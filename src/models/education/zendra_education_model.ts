import type { JsonValue } from "../../utils/exact_json.ts";
import { int, type Kind, mapOf, needed, type RecordOf, record, text } from "../record.ts";

const prerequisites: Kind<JsonValue[]> = {
  kind: "a list",
  read: (value) => (Array.isArray(value) ? value : undefined),
  write: (value) => value,
};

export const Education = record({
  name: needed(text),
  description: needed(text),
  code: needed(text),
  money_cost: needed(int),
  tier: needed(int),
  duration: needed(int),
  prerequisites: needed(prerequisites),
});
export type Education = RecordOf<typeof Education>;

/** The game's courses by id. */
export const ZendraEducationModel = record({ education: needed(mapOf(Education)) });
export type ZendraEducationModel = RecordOf<typeof ZendraEducationModel>;
