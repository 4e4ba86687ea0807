import { JsonObject, type JsonValue, type Writable } from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { StrictStatus } from "../profile/shared_blocks.ts";
import { int, type Kind, listOf, mapOf, maybe, type RecordKind, type RecordOf, record, text } from "../record.ts";

type Report = (line: string, error: string) => void;
let report: Report = () => undefined;

/** Sets who hears of crimes that can't be read. The reading itself never depends on it. */
export function onUnreadableCrime(listener: Report) {
  report = listener;
}

function reported<T>(kind: RecordKind<T>, what: string): RecordKind<T> {
  const read = (value: JsonValue) => {
    try {
      return kind.read(value);
    } catch (error) {
      const line = `Kuvo Crash at Faction Crimes Model [${what}]`;
      report(line, `Error: ${errorText(error)}`);
      throw new Error(line);
    }
  };
  return { ...kind, read, fromJson: (json: JsonObject) => read(json) as T };
}

const Participant = reported(StrictStatus, "Participant");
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
  "Crime",
);
export type Crime = RecordOf<typeof Crime>;

const fields = record({ crimes: maybe(mapOf(Crime)) });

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
