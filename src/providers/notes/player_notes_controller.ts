import { makeAutoObservable, observableShallow, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readStoredList } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { readOldNotes } from "./old_notes.ts";
import { noColorCode, PlayerNote } from "./player_note.ts";

const serializeNotes = (notes: Iterable<PlayerNote>) => writeJson([...notes].map(PlayerNote.toJson));

interface NoteInput {
  playerId: string;
  note: string;
  color: string | null;
  /** New name of the player. If missing, the known name is kept. */
  playerName?: string;
}

const isEmpty = ({ note, color }: NoteInput) => note === "" && (color || noColorCode) === noColorCode;

/** The user's notes on other players: one text and one colour for each player, shared by all lists of players. */
export class PlayerNotesController {
  /** Notes by player id, oldest first. */
  notes = new Map<string, PlayerNote>();
  /** Resolves when the stored notes are loaded. Every change waits for that. */
  readonly loaded: Promise<void>;

  constructor() {
    makeAutoObservable(this, { notes: observableShallow, loaded: false }, { autoBind: true });
    this.loaded = this._load();
  }

  getNoteForPlayer(playerId: string): PlayerNote | undefined {
    return this.notes.get(playerId);
  }

  /** Saves a note. A note without text and colour is deleted. An empty player name keeps the known name. */
  setPlayerNote(playerId: string, note: string, color: string | null, { playerName = "" } = {}): Promise<void> {
    return this.setPlayerNotes([{ playerId, note, color, playerName }]);
  }

  /** Changes several notes, then saves all notes once. */
  async setPlayerNotes(newNotes: readonly NoteInput[]) {
    if (!newNotes.every(({ playerId }) => isPlayerId(playerId))) throw new Error("A note needs a player's id");
    await this.loaded;
    const changes = newNotes.filter((note) => !isEmpty(note) || this.notes.has(note.playerId));
    if (changes.length === 0) return;
    const now = clock.date();
    runInAction(() => {
      for (const change of changes) {
        const { playerId, note, color, playerName = "" } = change;
        const knownNote = this.notes.get(playerId);
        if (isEmpty(change)) this.notes.delete(playerId);
        else
          this.notes.set(playerId, {
            playerId,
            note,
            color: color || noColorCode,
            playerName: playerName.trim() || (knownNote?.playerName ?? null),
            createdAt: knownNote?.createdAt ?? now,
            updatedAt: now,
          });
      }
    });
    await this._save();
  }

  /** Restores a note that was just removed, unless the user has written a new one since. */
  async restoreNote(note: PlayerNote) {
    await this.loaded;
    if (this.notes.has(note.playerId)) return;
    runInAction(() => this.notes.set(note.playerId, note));
    await this._save();
  }

  async removePlayerNote(playerId: string) {
    await this.loaded;
    runInAction(() => this.notes.delete(playerId));
    await this._save();
  }

  private async _load() {
    const stored = await prefs.getPlayerNotes();
    const isMigrated = await prefs.getPlayerNotesMigrationCompleted();
    const notes = new Map<string, PlayerNote>();
    for (const note of await readStoredList("player_notes_unreadable", stored, PlayerNote)) {
      notes.set(note.playerId, note);
    }
    if (!isMigrated) await addOldNotes(notes);
    runInAction(() => {
      for (const [playerId, note] of notes) this.notes.set(playerId, note);
    });
    const text = serializeNotes(notes.values());
    if (!isMigrated) unawaited(prefs.setMigratedPlayerNotes(text), "old notes");
    // Saves the default values that replaced missing fields in older records.
    else if (stored !== "" && text !== stored) unawaited(prefs.setPlayerNotes(text), "repaired notes");
  }

  private _save() {
    return prefs.setPlayerNotes(serializeNotes(this.notes.values()));
  }
}

/** Adds notes from old versions of the app, except for players who already have a note. */
async function addOldNotes(notes: Map<string, PlayerNote>) {
  const countBefore = notes.size;
  const now = clock.date();
  for (const old of await readOldNotes()) {
    if (notes.has(old.playerId)) continue;
    const color = old.color || noColorCode;
    const playerName = old.playerName.trim() || null;
    notes.set(old.playerId, { ...old, color, playerName, createdAt: now, updatedAt: now });
  }
  log(`Player notes migration completed. Migrated ${notes.size - countBefore} notes.`);
}
