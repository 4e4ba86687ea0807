import { makeAutoObservable, observableShallow, runInAction } from "mobx";
import { loadLegacyNotes } from "../../services/legacy_notes.ts";
import { prefs } from "../../services/prefs.ts";
import { PrefsDatabase } from "../../services/prefs_database.ts";
import { parseStoredListSavingUnreadable } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { noColorCode, PlayerNote } from "./player_note.ts";

const serializeNotes = (notes: Iterable<PlayerNote>) => writeJson([...notes].map(PlayerNote.toJson));

interface NoteInput {
  playerId: string;
  note: string;
  /** Colour code as in `PlayerNote`. Null or empty means no colour. */
  color: string | null;
  /** New name of the player. If missing, the known name is kept. */
  playerName?: string;
}

const isEmptyNote = ({ note, color }: NoteInput) => note === "" && (color || noColorCode) === noColorCode;

/** The user's notes on other players: one text and one colour for each player, shared by all lists of players. */
export class PlayerNotesController {
  /** Notes by player id, oldest first. */
  notes = new Map<string, PlayerNote>();
  /** Resolves when the stored notes are loaded. Every change waits for that. */
  readonly whenLoaded: Promise<void>;

  constructor() {
    makeAutoObservable(this, { notes: observableShallow, whenLoaded: false }, { autoBind: true });
    this.whenLoaded = this._loadNotes();
  }

  getNoteForPlayer(playerId: string): PlayerNote | undefined {
    return this.notes.get(playerId);
  }

  /** Saves a note. A note without text and colour is deleted. An empty player name keeps the known name. */
  setPlayerNote(playerId: string, note: string, color: string | null, { playerName = "" } = {}): Promise<void> {
    return this.setNotesOfSeveralPlayers([{ playerId, note, color, playerName }]);
  }

  /** Changes several notes, then saves all notes once. */
  async setNotesOfSeveralPlayers(newNotes: readonly NoteInput[]) {
    if (!newNotes.every(({ playerId }) => isPlayerId(playerId))) throw new Error("A note needs a player's id");
    await this.whenLoaded;
    const changedNotes = newNotes.filter((note) => !isEmptyNote(note) || this.notes.has(note.playerId));
    if (changedNotes.length === 0) return;
    const now = clock.date();
    runInAction(() => {
      for (const changedNote of changedNotes) {
        const { playerId, note, color, playerName = "" } = changedNote;
        const knownNote = this.notes.get(playerId);
        if (isEmptyNote(changedNote)) this.notes.delete(playerId);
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
    await this._saveNotes();
  }

  /**
   * Adds notes on players about whom the user has written nothing yet, and returns their number. The user's own texts
   * and colors stay unchanged, except `replaceableTexts`: texts by player id that a new one may replace.
   */
  async addMissingNotes(
    newNotes: readonly NoteInput[],
    replaceableTexts: ReadonlyMap<string, string> = new Map(),
  ): Promise<number> {
    await this.whenLoaded;
    const addedNotes = newNotes.flatMap((newNote) => {
      const ownNote = this.notes.get(newNote.playerId);
      if (!ownNote) return isEmptyNote(newNote) ? [] : [newNote];
      const canReplaceText = ownNote.note === "" || ownNote.note === replaceableTexts.get(newNote.playerId);
      const color = ownNote.color === noColorCode ? newNote.color : ownNote.color;
      return canReplaceText && newNote.note !== "" ? [{ ...newNote, color }] : [];
    });
    await this.setNotesOfSeveralPlayers(addedNotes);
    return addedNotes.length;
  }

  /** Restores a note that was just removed, unless the user has written a new one since. */
  async restoreNote(note: PlayerNote) {
    await this.whenLoaded;
    if (this.notes.has(note.playerId)) return;
    runInAction(() => this.notes.set(note.playerId, note));
    await this._saveNotes();
  }

  async removePlayerNote(playerId: string) {
    await this.whenLoaded;
    runInAction(() => this.notes.delete(playerId));
    await this._saveNotes();
  }

  /** Loads the stored notes. The first time, also adds the notes that old versions of the app stored elsewhere. */
  private async _loadNotes() {
    const storedText = await prefs.getPlayerNotes();
    const isMigrated = await prefs.getPlayerNotesMigrationCompleted();
    const notes = new Map<string, PlayerNote>();
    for (const note of await parseStoredListSavingUnreadable("player_notes_unreadable", storedText, PlayerNote)) {
      notes.set(note.playerId, note);
    }
    if (!isMigrated) await addLegacyNotes(notes);
    runInAction(() => {
      for (const [playerId, note] of notes) this.notes.set(playerId, note);
    });
    const newText = serializeNotes(notes.values());
    if (!isMigrated) unawaited(prefs.saveNotesAndMarkMigrated(newText), "old notes");
    // Saves the default values that replaced missing fields in older records.
    else if (storedText !== "" && newText !== storedText) unawaited(prefs.setPlayerNotes(newText), "repaired notes");
  }

  private _saveNotes() {
    return prefs.setPlayerNotes(serializeNotes(this.notes.values()));
  }
}

/** Adds notes from old versions of the app, except for players who already have a note. */
async function addLegacyNotes(notes: Map<string, PlayerNote>) {
  const countBefore = notes.size;
  const now = clock.date();
  for (const oldNote of await loadLegacyNotes((key) => PrefsDatabase.getStringList(key, []))) {
    if (notes.has(oldNote.playerId)) continue;
    const color = oldNote.color || noColorCode;
    const playerName = oldNote.playerName.trim() || null;
    notes.set(oldNote.playerId, { ...oldNote, color, playerName, createdAt: now, updatedAt: now });
  }
  log(`Player notes migration completed. Migrated ${notes.size - countBefore} notes.`);
}
