/**
 * Fields that saved targets and friends have in common: the player's profile from the game, and the app's own
 * additions.
 */

import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import {
  firstProfileFields,
  Job,
  LastAction,
  Life,
  Married,
  middleProfileFields,
  SavedPlayerFaction,
  States,
  Status,
} from "../profile/shared_blocks.ts";
import {
  anyAsText,
  anyJsonOrNull,
  bool,
  type Field,
  int,
  isoDateTime,
  nullable,
  nullIfInvalid,
  real,
  record,
  text,
  withDefault,
} from "../record.ts";
import { makeRecordReportParseErrors } from "../with_parse_error_report.ts";

/** A date that falls back to the current time if it is missing or invalid. */
const dateOrNowField: Field<Date> = {
  readField: (json, key) => nullIfInvalid(isoDateTime).readField(json, key) ?? clock.date(),
  convertFieldToJson: isoDateTime.writeValue,
  createValueForEmptyRecord: () => clock.date(),
};

const Discord = record({ userID: nullable(int), discordID: nullable(text) });

const unreadableCompetitionMessage = "Kuvo Crash at Competition model";
/** A player's results in a competition of the game. Unreadable data is reported as a crash and throws. */
const Competition = makeRecordReportParseErrors(
  record({
    attacks: nullable(int),
    image: nullable(text),
    name: nullable(text),
    score: nullable(real),
    team: anyJsonOrNull,
    text: nullable(text),
    total: nullable(int),
    treats_collected_total: nullable(int),
    votes: nullable(int),
    position: nullable(anyAsText),
  }),
  unreadableCompetitionMessage,
  (error) => {
    logErrorToCrashlytics(unreadableCompetitionMessage, `Kuvo Error: ${errorText(error)}`, error.stack);
    logToUser(`Kuvo Error at Competition model: ${errorText(error)}, ${error.stack}`);
  },
);

/** Fields that the app adds to a saved player's profile from the game. */
export const appAddedFields = {
  /** The user's note in older versions of the app. `PlayerNotesController` now holds all notes. */
  personalNote: withDefault(text, ""),
  personalNoteColor: withDefault(text, ""),
  /** A copy of the user's note, made for the last backup. A restored backup brings the note back. */
  noteBackup: nullable(text),
  colorBackup: nullable(text),
  lastUpdated: dateOrNowField,
  hasFaction: withDefault(bool, false),
};

/** Fields of the player's profile as the game sends them. */
export const savedProfileFields = {
  ...firstProfileFields,
  signup: nullIfInvalid(isoDateTime),
  ...middleProfileFields,
  life: nullable(Life),
  status: nullable(Status),
  job: nullable(Job),
  faction: nullable(SavedPlayerFaction),
  married: nullable(Married),
  states: nullable(States),
  last_action: nullable(LastAction),
  discord: nullable(Discord),
  // The player's part in a competition; null if there is none, for which the game sends an empty list.
  competition: nullIfInvalid(Competition),
};
