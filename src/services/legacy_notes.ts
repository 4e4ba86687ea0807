import {
  intOrUndefined,
  type JsonObject,
  objectOrUndefined,
  readJsonObject,
  textOrUndefined,
} from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { isPlayerId } from "../utils/player_id.ts";
import type { SettingKey } from "./prefs_table.ts";

/** A note in the form in which notes are stored now. */
export type LegacyNote = { playerId: string; note: string; color: string; playerName: string };

/** Reads only the fields of the note, so that a damaged field elsewhere in the record doesn't lose the note. */
function parseLegacyNote(json: JsonObject, idKey: string, noteKey = "personalNote"): LegacyNote {
  const text = (key: string) => textOrUndefined(json.get(key)) ?? "";
  const playerId = text(idKey) || String(intOrUndefined(json.get(idKey)));
  return { playerId, note: text(noteKey), color: text("personalNoteColor"), playerName: text("name") };
}
const getFactionMemberJsonObjects = (faction: JsonObject) =>
  [...(objectOrUndefined(faction.get("members")) ?? [])].flatMap(([, member]) => objectOrUndefined(member) ?? []);

/** The stored lists whose records once held notes. */
const legacyNoteSources: [recordName: string, listKey: SettingKey, parseNotes: (json: JsonObject) => LegacyNote[]][] = [
  ["target", "kuvo_targetsList", (json) => [parseLegacyNote(json, "player_id")]],
  ["friend", "kuvo_friendsList", (json) => [parseLegacyNote(json, "player_id")]],
  ["stakeout", "kuvo_stakeouts", (json) => [parseLegacyNote(json, "id")]],
  [
    "faction",
    "kuvo_warFactions",
    (json) => getFactionMemberJsonObjects(json).map((member) => parseLegacyNote(member, "memberId", "personalNotes")),
  ],
];

/**
 * Returns the notes that old versions of the app stored inside the lists of players. If several lists have a note on
 * the same player, the first list's note is used.
 */
export async function loadLegacyNotes(
  loadList: (key: SettingKey) => Promise<readonly string[]>,
): Promise<LegacyNote[]> {
  const notesByPlayerId = new Map<string, LegacyNote>();
  for (const [recordName, listKey, parseNotes] of legacyNoteSources) {
    for (const text of await loadList(listKey)) {
      try {
        for (const note of parseNotes(readJsonObject(text))) {
          if (note.note === "" || !isPlayerId(note.playerId) || notesByPlayerId.has(note.playerId)) continue;
          notesByPlayerId.set(note.playerId, note);
        }
      } catch (error) {
        log(`Error parsing ${recordName} JSON: ${errorText(error)}`);
      }
    }
  }
  return [...notesByPlayerId.values()];
}
