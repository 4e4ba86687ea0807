import { int, maybe, type RecordOf, record, text } from "../record.ts";

/** A player to attack when the chain is about to break. */
export const PanicTargetModel = record({
  name: maybe(text),
  id: maybe(int),
  level: maybe(int),
  factionName: maybe(text),
});
export type PanicTargetModel = RecordOf<typeof PanicTargetModel>;
