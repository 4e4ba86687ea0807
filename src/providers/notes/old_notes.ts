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

/** The rest of a record is of no concern: what is wrong there costs no note. */
function noteIn(json: JsonObject, idKey: string, noteKey = "personalNote"): OldNote {
  const text = (key: string) => asText(json.get(key)) ?? "";
  const playerId = text(idKey) || String(asInt(json.get(idKey)));
  return { playerId, note: text(noteKey), color: text("personalNoteColor"), playerName: text("name") };
}
const membersOf = (faction: JsonObject) =>
  [...(asObject(faction.get("members")) ?? [])].flatMap(([, member]) => asObject(member) ?? []);

/** In the order in which they count: of several notes on one player the first stays. */
const lists: [what: string, list: () => Promise<string[]>, notesIn: (json: JsonObject) => OldNote[]][] = [
  ["target", prefs.getTargetsList, (json) => [noteIn(json, "player_id")]],
  ["friend", prefs.getFriendsList, (json) => [noteIn(json, "player_id")]],
  ["stakeout", prefs.getStakeouts, (json) => [noteIn(json, "id")]],
  ["faction", prefs.getWarFactions, (json) => membersOf(json).map((one) => noteIn(one, "memberId", "personalNotes"))],
];

/** The notes from before they had a store of their own, when each list of players kept its own. */
export async function readOldNotes(): Promise<OldNote[]> {
  const notes: OldNote[] = [];
  for (const [what, list, notesIn] of lists) {
    for (const text of await list()) {
      try {
        notes.push(...notesIn(readJsonObject(text)));
      } catch (error) {
        log(`Error parsing ${what} JSON: ${errorText(error)}`);
      }
    }
  }
  return notes.filter(({ note, playerId }) => note !== "" && isPlayerId(playerId));
}
