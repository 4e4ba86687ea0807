/*
 * Describes the user's perks as nine nullable lists. Eight hold texts, while `book_perks` accepts
 * elements of any type, so its elements can't be assumed to be texts.
 */
import { anyList, listOf, nullable, type RecordOf, record, text } from "../record.ts";

/** Descriptions of the user's perks (permanent advantages), by what gives them. */
export const UserPerksModel = record({
  job_perks: nullable(listOf(text)),
  property_perks: nullable(listOf(text)),
  stock_perks: nullable(listOf(text)),
  merit_perks: nullable(listOf(text)),
  education_perks: nullable(listOf(text)),
  enhancer_perks: nullable(listOf(text)),
  company_perks: nullable(listOf(text)),
  faction_perks: nullable(listOf(text)),
  book_perks: nullable(anyList),
});
export type UserPerksModel = RecordOf<typeof UserPerksModel>;
