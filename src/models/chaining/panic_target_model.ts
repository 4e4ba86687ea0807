import { int, nullable, type RecordOf, record, text } from "../record.ts";

/** A player whom the chain watcher's panic mode attacks when the chain is about to break. */
export const PanicTargetModel = record({
  name: nullable(text),
  id: nullable(int),
  level: nullable(int),
  factionName: nullable(text),
});
export type PanicTargetModel = RecordOf<typeof PanicTargetModel>;
