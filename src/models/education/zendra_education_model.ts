import { anyList, int, mapOf, type RecordOf, record, required, text } from "../record.ts";

/** One course of the game's school. */
export const Education = record({
  name: required(text),
  description: required(text),
  code: required(text),
  money_cost: required(int),
  tier: required(int),
  duration: required(int),
  prerequisites: required(anyList),
});
export type Education = RecordOf<typeof Education>;

/** The game's response with all courses by id. */
export const ZendraEducationModel = record({ education: required(mapOf(Education)) });
export type ZendraEducationModel = RecordOf<typeof ZendraEducationModel>;
