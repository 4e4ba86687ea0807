import type { JsonValue } from "../../utils/exact_json.ts";
import { type Kind, listOf, maybe, type RecordOf, record, text } from "../record.ts";

const anyList: Kind<JsonValue[]> = {
  kind: "a list",
  read: (value) => (Array.isArray(value) ? value : undefined),
  write: (value) => value,
};

/** The player's perks as the game lists them, by source. */
export const UserPerksModel = record({
  job_perks: maybe(listOf(text)),
  property_perks: maybe(listOf(text)),
  stock_perks: maybe(listOf(text)),
  merit_perks: maybe(listOf(text)),
  education_perks: maybe(listOf(text)),
  enhancer_perks: maybe(listOf(text)),
  company_perks: maybe(listOf(text)),
  faction_perks: maybe(listOf(text)),
  book_perks: maybe(anyList),
});
export type UserPerksModel = RecordOf<typeof UserPerksModel>;
