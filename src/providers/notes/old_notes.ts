import { prefs } from "../../services/prefs.ts";
import { asInt, asObject, asText, type JsonObject, readJsonObject } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";

export interface OldNote {
  playerId: string;
  note: string;
  color: string;
  playerName: string;
}

/** Reads only the fields of the note, so that a damaged field elsewhere in the record doesn't lose the note. */
function parseOldNote(json: JsonObject, idKey: string, noteKey = "personalNote"): OldNote {
  const text = (key: string) => asText(json.get(key)) ?? "";
  const playerId = text(idKey) || String(asInt(json.get(idKey)));
  return { playerId, note: text(noteKey), color: text("personalNoteColor"), playerName: text("name") };
}
const parseMembers = (faction: JsonObject) =>
  [...(asObject(faction.get("members")) ?? [])].flatMap(([, member]) => asObject(member) ?? []);

/**
 * The stored lists whose records once held notes. If several lists have a note on the same player, the first list's
 * note is used.
 */
const oldNoteLists: [
  listName: string,
  loadRecords: () => Promise<string[]>,
  parseNotes: (json: JsonObject) => OldNote[],
][] = [
  ["target", prefs.getTargetsList, (json) => [parseOldNote(json, "player_id")]],
  ["friend", prefs.getFriendsList, (json) => [parseOldNote(json, "player_id")]],
  ["stakeout", prefs.getStakeouts, (json) => [parseOldNote(json, "id")]],
  [
    "faction",
    prefs.getWarFactions,
    (json) => parseMembers(json).map((member) => parseOldNote(member, "memberId", "personalNotes")),
  ],
];

/** Loads notes that old versions of the app stored inside the lists of players. */
export async function loadOldNotes(): Promise<OldNote[]> {
  const notes: OldNote[] = [];
  for (const [listName, loadRecords, parseNotes] of oldNoteLists) {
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
