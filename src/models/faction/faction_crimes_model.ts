import { JsonObject, type Writable } from "../../utils/exact_json.ts";
import { StrictStatus } from "../profile/shared_blocks.ts";
import { int, type Kind, listOf, mapOrNone, maybe, type RecordOf, record, text } from "../record.ts";
import { reported } from "../reported.ts";

const Participant = reported(StrictStatus, "Kuvo Crash at Faction Crimes Model [Participant]");
type Participant = RecordOf<typeof Participant>;

/** By player id; a participant may be unknown. */
const Participants: Kind<Map<string, Participant | null>> = {
  kind: "an object of participants",
  read(value) {
    if (!(value instanceof JsonObject)) return undefined;
    const members = new Map<string, Participant | null>();
    for (const [id, one] of value) {
      const read = one === null ? null : Participant.read(one);
      if (read === undefined) return undefined;
      members.set(id, read);
    }
    return members;
  },
  write: (value) => new Map<string, Writable>([...value].map(([id, one]) => [id, one && Participant.toJson(one)])),
};

export const Crime = reported(
  record({
    crime_id: maybe(int),
    crime_name: maybe(text),
    participants: maybe(listOf(Participants)),
    time_started: maybe(int),
    time_ready: maybe(int),
    time_left: maybe(int),
    time_completed: maybe(int),
    initiated: maybe(int),
    initiated_by: maybe(int),
    planned_by: maybe(int),
    success: maybe(int),
    money_gain: maybe(int),
    respect_gain: maybe(int),
  }),
  "Kuvo Crash at Faction Crimes Model [Crime]",
);
export type Crime = RecordOf<typeof Crime>;

const fields = record({ crimes: maybe(mapOrNone(Crime)) });

/** The faction's organised crimes by id. Reading never fails: what can't be read counts as no crimes. */
export type FactionCrimesModel = RecordOf<typeof fields>;

export const FactionCrimesModel = {
  ...fields,
  fromJson(json: JsonObject | null): FactionCrimesModel {
    try {
      return json ? fields.fromJson(json) : fields.empty();
    } catch {
      return fields.empty();
    }
  },
};
