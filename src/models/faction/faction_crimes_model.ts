import { JsonObject, type JsonWritable } from "../../utils/exact_json.ts";
import { StatusThrowingIfInvalid } from "../profile/shared_blocks.ts";
import {
  int,
  listOf,
  mapTypeAcceptingEmptyList,
  nullable,
  type RecordOf,
  record,
  text,
  type ValueType,
} from "../record.ts";
import { makeRecordReportParseErrors } from "../with_parse_error_report.ts";

/** The present status of a player who takes part in an organised crime. */
const Participant = makeRecordReportParseErrors(
  StatusThrowingIfInvalid,
  "Kuvo Crash at Faction Crimes Model [Participant]",
);
type Participant = RecordOf<typeof Participant>;

/** The participants' statuses by player id; null if the game doesn't know a player's status. */
const participantStatusMapType: ValueType<Map<string, Participant | null>> = {
  typeName: "an object of participants",
  readValueOrUndefined(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const members = new Map<string, Participant | null>();
    for (const [id, participantValue] of value) {
      const participant = participantValue === null ? null : Participant.readValueOrUndefined(participantValue);
      if (participant === undefined) return undefined;
      members.set(id, participant);
    }
    return members;
  },
  writeValue: (value) =>
    new Map<string, JsonWritable>([...value].map(([id, one]) => [id, one && Participant.toJson(one)])),
};

/** An organised crime of the user's faction. Unreadable data is reported as a crash and throws. */
export const Crime = makeRecordReportParseErrors(
  record({
    crime_id: nullable(int),
    crime_name: nullable(text),
    participants: nullable(listOf(participantStatusMapType)),
    time_started: nullable(int),
    time_ready: nullable(int),
    time_left: nullable(int),
    time_completed: nullable(int),
    initiated: nullable(int),
    initiated_by: nullable(int),
    planned_by: nullable(int),
    success: nullable(int),
    money_gain: nullable(int),
    respect_gain: nullable(int),
  }),
  "Kuvo Crash at Faction Crimes Model [Crime]",
);
export type Crime = RecordOf<typeof Crime>;

const factionCrimesRecord = record({ crimes: nullable(mapTypeAcceptingEmptyList(Crime)) });

/** The faction's organised crimes by id. Unreadable data gives an empty record instead of an error. */
export type FactionCrimesModel = RecordOf<typeof factionCrimesRecord>;

export const FactionCrimesModel = {
  ...factionCrimesRecord,
  fromJson(json: JsonObject | null): FactionCrimesModel {
    try {
      return json ? factionCrimesRecord.fromJson(json) : factionCrimesRecord.createEmptyRecord();
    } catch {
      return factionCrimesRecord.createEmptyRecord();
    }
  },
};
