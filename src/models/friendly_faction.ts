import { int, maybe, type RecordOf, record, text } from "./record.ts";

/** A faction that the player marked as friendly. */
export const FriendlyFaction = record({ name: maybe(text), id: maybe(int) });
export type FriendlyFaction = RecordOf<typeof FriendlyFaction>;
