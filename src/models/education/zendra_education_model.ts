import { anyList, int, mapOf, needed, type RecordOf, record, text } from "../record.ts";

export const Education = record({
  name: needed(text),
  description: needed(text),
  code: needed(text),
  money_cost: needed(int),
  tier: needed(int),
  duration: needed(int),
  prerequisites: needed(anyList),
});
export type Education = RecordOf<typeof Education>;

/** The game's courses by id. */
export const ZendraEducationModel = record({ education: needed(mapOf(Education)) });
export type ZendraEducationModel = RecordOf<typeof ZendraEducationModel>;
