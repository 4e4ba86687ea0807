import type { JsonObject } from "../../utils/exact_json.ts";
import { dateOrNow, emptyText, oldNoteFields, profileFields } from "../chaining/saved_player.ts";
import { bool, or, type RecordOf, record } from "../record.ts";

const fields = record({
  personalNote: emptyText,
  personalNoteColor: emptyText,
  ...oldNoteFields,
  lastUpdated: dateOrNow,
  hasFaction: or(bool, false),
  ...profileFields,
});

/** A player of the friends list. The three flags live in memory only. */
export type FriendModel = RecordOf<typeof fields> & {
  isUpdating: boolean;
  justUpdatedWithSuccess: boolean;
  justUpdatedWithError: boolean;
};

export const FriendModel = {
  /** From a profile reply or from the stored form. */
  fromJson: (json: JsonObject): FriendModel => ({
    ...fields.fromJson(json),
    isUpdating: false,
    justUpdatedWithSuccess: false,
    justUpdatedWithError: false,
  }),
  toJson: fields.toJson,
};
