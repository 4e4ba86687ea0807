import { int, nullable, type RecordOf, record, text } from "../record.ts";

/** A target for a quick attack when the chain is about to break. */
export const PanicTargetModel = record({
  name: nullable(text),
  id: nullable(int),
  level: nullable(int),
  factionName: nullable(text),
});
export type PanicTargetModel = RecordOf<typeof PanicTargetModel>;
