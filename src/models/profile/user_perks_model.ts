import { anyList, listOf, maybe, type RecordOf, record, text } from "../record.ts";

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
