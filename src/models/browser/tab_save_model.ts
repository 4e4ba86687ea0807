import { writeJson } from "../../utils/exact_json.ts";
import {
  bool,
  type Field,
  int,
  listOf,
  makeFieldsIgnoreInvalidValues,
  nullable,
  type RecordOf,
  record,
  text,
  withDefault,
} from "../record.ts";

/** A key that stored files contain without a value. */
const alwaysNullField: Field<null> = {
  readField: () => null,
  convertFieldToJson: () => null,
  createValueForEmptyRecord: () => null,
};

/** A saved browser tab. Values of the wrong type count as missing, so that the tab itself isn't lost. */
export const TabsSave = record(
  makeFieldsIgnoreInvalidValues({
    tabUid: nullable(text),
    tabKey: alwaysNullField,
    url: nullable(text),
    pageTitle: nullable(text),
    /** Whether the game's chat is hidden. */
    chat: nullable(bool),
    historyBack: withDefault<string[]>(listOf(text), () => []),
    historyForward: withDefault<string[]>(listOf(text), () => []),
    isLocked: withDefault(bool, false),
    isLockFull: withDefault(bool, false),
    customName: withDefault(text, ""),
    customNameInTitle: withDefault(bool, false),
    customNameInTab: withDefault(bool, true),
    /** Epoch milliseconds; 0 if unknown. */
    lastUsedTime: withDefault(int, 0),
  }),
);
export type TabsSave = RecordOf<typeof TabsSave>;

export const tabSaveModelToJson = (tabs: readonly TabsSave[]): string =>
  writeJson({ tabsSave: tabs.map(TabsSave.toJson) });
