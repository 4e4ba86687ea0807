import { find } from "../../config/registry.ts";
import { int, listOf, maybe, needed, type RecordOf, record, text } from "../../models/record.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { noteColorOf } from "../notes/player_note.ts";
import type { KeptPlayers } from "./kept_players.ts";

const PlayerBackup = record({ id: maybe(int), notes: maybe(text), notes_color: needed(text) });
export type PlayerBackup = RecordOf<typeof PlayerBackup>;
const entries = listOf(PlayerBackup);

/** The one key of the text says whose list it is. */
export type BackupKey = "target_backup" | "friend_backup";

/** A list of players as a text to keep and share: who, and what the player noted. */
export const writeBackup = (key: BackupKey, players: PlayerBackup[]): string =>
  writeJson({ [key]: entries.write(players) });

/** Empty: the text is no backup, or one of nobody. A colour that notes can't have is none. */
export function readBackup(key: BackupKey, json: string): PlayerBackup[] {
  try {
    const players = entries.read(readJsonObject(json).get(key) ?? null) ?? [];
    return players.map((one) => ({ ...one, notesColor: noteColorOf(one.notesColor) ? one.notesColor : "" }));
  } catch {
    return [];
  }
}

/** Whose records also hold the player's note as it was at the last export. */
export interface Noted {
  playerId: number | null;
  name: string | null;
  noteBackup: string | null;
  colorBackup: string | null;
}

/** The record with the player's note as it is now. */
export function withNote<P extends Noted>(player: P): P {
  const known = find("PlayerNotesController")?.getNoteForPlayer(String(player.playerId));
  return { ...player, noteBackup: known?.note ?? "", colorBackup: known?.color ?? "" };
}

export function exportPlayers<P extends Noted>(key: BackupKey, list: KeptPlayers<P>): string {
  unawaited(
    list.change((players) => players.map(withNote)),
    list.name,
  );
  return writeBackup(
    key,
    list.players.map(withNote).map(({ playerId: id, noteBackup: notes, colorBackup }) => ({
      id,
      notes,
      notesColor: colorBackup ?? "",
    })),
  );
}
