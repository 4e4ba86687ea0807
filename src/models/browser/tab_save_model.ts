import { writeJson } from "../../utils/exact_json.ts";
import { bool, type Field, int, lenient, listOf, maybe, or, type RecordOf, record, text } from "../record.ts";

/** Stored files carry this key without a value. */
const alwaysNull: Field<null> = { read: () => null, write: () => null, empty: () => null };

/** One saved tab. A value of the wrong kind counts as missing, so that it doesn't cost the player the tab. */
export const TabsSave = record(
  lenient({
    tabUid: maybe(text),
    tabKey: alwaysNull,
    url: maybe(text),
    pageTitle: maybe(text),
    chat: maybe(bool),
    historyBack: or<string[]>(listOf(text), () => []),
    historyForward: or<string[]>(listOf(text), () => []),
    isLocked: or(bool, false),
    isLockFull: or(bool, false),
    customName: or(text, ""),
    customNameInTitle: or(bool, false),
    customNameInTab: or(bool, true),
    /** Milliseconds since the epoch; 0: not known. */
    lastUsedTime: or(int, 0),
  }),
);
export type TabsSave = RecordOf<typeof TabsSave>;

export const tabSaveModelToJson = (tabs: readonly TabsSave[]): string =>
  writeJson({ tabsSave: tabs.map(TabsSave.toJson) });
