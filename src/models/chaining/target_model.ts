import type { JsonObject } from "../../utils/exact_json.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { bool, int, maybe, or, type RecordOf, real, record, text } from "../record.ts";
import { dateOrNow, emptyText, oldNoteFields, profileFields } from "./saved_player.ts";

const fields = record({
  /** -1: none yet. */
  respectGain: or(real, -1),
  fairFight: or(real, -1),
  userWonOrDefended: or(bool, false),
  personalNote: emptyText,
  personalNoteColor: emptyText,
  ...oldNoteFields,
  lastUpdated: dateOrNow,
  hasFaction: or(bool, false),
  /** Release time while in hospital, else 0. */
  hospitalSort: or(int, 0),
  timeAdded: or(int, 0),
  ...profileFields,
  basicicons: maybe(record({ icon13: maybe(text) })),
  bountyAmount: maybe(int),
});

/** Another player whom the player keeps for attacking. The three flags live in memory only. */
export type TargetModel = RecordOf<typeof fields> & {
  isUpdating: boolean;
  justUpdatedWithError: boolean;
  justUpdatedWithSuccess: boolean;
};

export const TargetModel = {
  /** From a profile reply or from the stored form. */
  fromJson: (json: JsonObject): TargetModel => ({
    ...fields.fromJson(json),
    isUpdating: false,
    justUpdatedWithError: false,
    justUpdatedWithSuccess: false,
  }),
  toJson: fields.toJson,
};

export const targetModelFromJson = (json: string) => TargetModel.fromJson(readJsonObject(json));
