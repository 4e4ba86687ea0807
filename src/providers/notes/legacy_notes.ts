import { prefs } from "../../services/prefs.ts";
import {
  intOrUndefined,
  type JsonObject,
  objectOrUndefined,
  readJsonObject,
  textOrUndefined,
} from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";

export interface LegacyNote {
  playerId: string;
  note: string;
  color: string;
  playerName: string;
}

/** Reads only the fields of the note, so that a damaged field elsewhere in the record doesn't lose the note. */
function parseLegacyNote(json: JsonObject, idKey: string, noteKey = "personalNote"): LegacyNote {
  const text = (key: string) => textOrUndefined(json.get(key)) ?? "";
  const playerId = text(idKey) || String(intOrUndefined(json.get(idKey)));
  return { playerId, note: text(noteKey), color: text("personalNoteColor"), playerName: text("name") };
}
const getFactionMemberJsonObjects = (faction: JsonObject) =>
  [...(objectOrUndefined(faction.get("members")) ?? [])].flatMap(([, member]) => objectOrUndefined(member) ?? []);

/**
 * The stored lists whose records once held notes. If several lists have a note on the same player, the first list's
 * note is used.
 */
const legacyNoteSources: [
  listName: string,
  loadRecords: () => Promise<string[]>,
  parseNotes: (json: JsonObject) => LegacyNote[],
][] = [
  ["target", prefs.getTargetsList, (json) => [parseLegacyNote(json, "player_id")]],
  ["friend", prefs.getFriendsList, (json) => [parseLegacyNote(json, "player_id")]],
  ["stakeout", prefs.getStakeouts, (json) => [parseLegacyNote(json, "id")]],
  [
    "faction",
    prefs.getWarFactions,
    (json) => getFactionMemberJsonObjects(json).map((member) => parseLegacyNote(member, "memberId", "personalNotes")),
  ],
];

/** Loads notes that old versions of the app stored inside the lists of players. */
export async function loadLegacyNotes(): Promise<LegacyNote[]> {
  const notes: LegacyNote[] = [];
  for (const [listName, loadRecords, parseNotes] of legacyNoteSources) {
    for (const text of await loadRecords()) {
      try {
        notes.push(...parseNotes(readJsonObject(text)));
      } catch (error) {
        log(`Error parsing ${listName} JSON: ${errorText(error)}`);
      }
    }
  }
  return notes.filter(({ note, playerId }) => note !== "" && isPlayerId(playerId));
}
