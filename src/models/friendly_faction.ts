import { int, nullable, type RecordOf, record, text } from "./record.ts";

/** A faction that the user has marked as friendly. */
export const FriendlyFaction = record({ name: nullable(text), id: nullable(int) });
export type FriendlyFaction = RecordOf<typeof FriendlyFaction>;
