import { find } from "../../config/registry.ts";
import { int, listOf, nullable, type RecordOf, record, required, text } from "../../models/record.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { getNoteCssColors } from "../notes/player_note.ts";
import type { StoredPlayerList } from "./stored_player_list.ts";

const PlayerBackup = record({ id: nullable(int), notes: nullable(text), notes_color: required(text) });
export type PlayerBackup = RecordOf<typeof PlayerBackup>;
const playerBackupArrayType = listOf(PlayerBackup);

/** The only key in the backup's JSON. Says which list the backup contains. */
export type PlayerListKeyInBackup = "target_backup" | "friend_backup";

/** Returns players and their notes as JSON text, which the user can keep and share. */
export const serializePlayerBackups = (key: PlayerListKeyInBackup, players: PlayerBackup[]): string =>
  writeJson({ [key]: playerBackupArrayType.writeValue(players) });

/**
 * Returns the players in a backup. Empty: the text isn't a backup, or the backup has no players. Colours that notes
 * don't support are removed.
 */
export function parsePlayerBackupsOrEmpty(key: PlayerListKeyInBackup, json: string): PlayerBackup[] {
  try {
    const players = playerBackupArrayType.readValueOrUndefined(readJsonObject(json).get(key) ?? null) ?? [];
    return players.map((one) => ({ ...one, notesColor: getNoteCssColors(one.notesColor) ? one.notesColor : "" }));
  } catch {
    return [];
  }
}

/** A player whose record also contains the user's note from the last export. */
export interface PlayerRecordWithNoteCopy {
  playerId: number | null;
  name: string | null;
  noteBackup: string | null;
  colorBackup: string | null;
}

/** Returns the record with the user's current note. */
export function createRecordWithCurrentNote<P extends PlayerRecordWithNoteCopy>(player: P): P {
  const currentNote = find("PlayerNotesController")?.getNoteForPlayer(String(player.playerId));
  return { ...player, noteBackup: currentNote?.note ?? "", colorBackup: currentNote?.color ?? "" };
}

/**
 * Returns the list's players and their notes as backup text. Also stores the current notes in the list's records.
 */
export function updateNoteCopiesAndCreateBackupText<P extends PlayerRecordWithNoteCopy>(
  key: PlayerListKeyInBackup,
  list: StoredPlayerList<P>,
): string {
  unawaited(
    list.changeList((players) => players.map(createRecordWithCurrentNote)),
    list.name,
  );
  return serializePlayerBackups(
    key,
    list.players.map(createRecordWithCurrentNote).map(({ playerId: id, noteBackup: notes, colorBackup }) => ({
      id,
      notes,
      notesColor: colorBackup ?? "",
    })),
  );
}
