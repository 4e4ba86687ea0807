/** What saved targets and friends have in common: the game's profile of another player, and what the app adds to it. */

import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import {
  Job,
  LastAction,
  Life,
  Married,
  profileCounts,
  profileStart,
  SavedFaction,
  States,
  Status,
} from "../profile/shared_blocks.ts";
import { asIs, asText, bool, dateTime, type Field, int, maybe, or, real, record, text, tolerant } from "../record.ts";
import { reported } from "../reported.ts";

/** Now when it is missing or can't be read. */
const dateOrNow: Field<Date> = {
  read: (json, key) => tolerant(dateTime).read(json, key) ?? clock.date(),
  write: dateTime.write,
  empty: () => clock.date(),
};

const Discord = record({ userID: maybe(int), discordID: maybe(text) });

/** The player's part in an event of the game. */
const Competition = record({
  attacks: maybe(int),
  image: maybe(text),
  name: maybe(text),
  score: maybe(real),
  team: asIs,
  text: maybe(text),
  total: maybe(int),
  treats_collected_total: maybe(int),
  votes: maybe(int),
  position: maybe(asText),
});
const competitionCrash = "Kuvo Crash at Competition model";
const reportedCompetition = reported(Competition, competitionCrash, (error) => {
  logErrorToCrashlytics(competitionCrash, `Kuvo Error: ${errorText(error)}`, error.stack);
  logToUser(`Kuvo Error at Competition model: ${errorText(error)}, ${error.stack}`);
});

export const savedFields = {
  /** A note from before notes had a store of their own, and what the note was at the last export. */
  personalNote: or(text, ""),
  personalNoteColor: or(text, ""),
  noteBackup: maybe(text),
  colorBackup: maybe(text),
  lastUpdated: dateOrNow,
  hasFaction: or(bool, false),
};

export const profileFields = {
  ...profileStart,
  signup: tolerant(dateTime),
  ...profileCounts,
  life: maybe(Life),
  status: maybe(Status),
  job: maybe(Job),
  faction: maybe(SavedFaction),
  married: maybe(Married),
  states: maybe(States),
  last_action: maybe(LastAction),
  discord: maybe(Discord),
  // The game writes a block without members as a list.
  competition: tolerant(reportedCompetition),
};
