import { makeAutoObservable, observableShallow, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readStoredList } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { isPlayerId } from "../../utils/player_id.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { readOldNotes } from "./old_notes.ts";
import { noColor, PlayerNote } from "./player_note.ts";

const textOf = (notes: Iterable<PlayerNote>) => writeJson([...notes].map(PlayerNote.toJson));

interface NewNote {
  playerId: string;
  note: string;
  color: string | null;
  /** Without one the known name stays. */
  playerName?: string;
}

const isEmpty = ({ note, color }: NewNote) => note === "" && (color || noColor) === noColor;

/** What the player noted about others: one text and one colour each, for every list that shows them. */
export class PlayerNotesController {
  /** By player id, oldest first. */
  notes = new Map<string, PlayerNote>();
  /** Changes wait for it. */
  readonly loaded: Promise<void>;

  constructor() {
    makeAutoObservable(this, { notes: observableShallow, loaded: false }, { autoBind: true });
    this.loaded = this._load();
  }

  getNoteForPlayer(playerId: string): PlayerNote | undefined {
    return this.notes.get(playerId);
  }

  /** Nothing written and no colour: the player's note is gone. Without a name the known one stays. */
  setPlayerNote(playerId: string, note: string, color: string | null, { playerName = "" } = {}): Promise<void> {
    return this.setPlayerNotes([{ playerId, note, color, playerName }]);
  }

  /** The same for many: all notes are written each time, and so only once for them. */
  async setPlayerNotes(news: readonly NewNote[]) {
    if (!news.every(({ playerId }) => isPlayerId(playerId))) throw new Error("A note needs a player's id");
    await this.loaded;
    const changes = news.filter((one) => !isEmpty(one) || this.notes.has(one.playerId));
    if (changes.length === 0) return;
    const now = clock.date();
    runInAction(() => {
      for (const one of changes) {
        const { playerId, note, color, playerName = "" } = one;
        const known = this.notes.get(playerId);
        if (isEmpty(one)) this.notes.delete(playerId);
        else
          this.notes.set(playerId, {
            playerId,
            note,
            color: color || noColor,
            playerName: playerName.trim() || (known?.playerName ?? null),
            createdAt: known?.createdAt ?? now,
            updatedAt: now,
          });
      }
    });
    await this._save();
  }

  /** Takes back a note that was just removed, unless the player has written another one since. */
  async putBack(note: PlayerNote) {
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
    const text = textOf(notes.values());
    if (!isMigrated) unawaited(prefs.setMigratedPlayerNotes(text), "old notes");
    // What an older record lacked was filled in, and is to stay so.
    else if (stored !== "" && text !== stored) unawaited(prefs.setPlayerNotes(text), "repaired notes");
  }

  private _save() {
    return prefs.setPlayerNotes(textOf(this.notes.values()));
  }
}

/** Each player's newest note counts, which is the one that is there already. */
async function addOldNotes(notes: Map<string, PlayerNote>) {
  const before = notes.size;
  const now = clock.date();
  for (const old of await readOldNotes()) {
    if (notes.has(old.playerId)) continue;
    const color = old.color || noColor;
    const playerName = old.playerName.trim() || null;
    notes.set(old.playerId, { ...old, color, playerName, createdAt: now, updatedAt: now });
  }
  log(`Player notes migration completed. Migrated ${notes.size - before} notes.`);
}
