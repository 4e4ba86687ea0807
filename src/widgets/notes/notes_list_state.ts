import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type PlayerNote, shownName } from "../../providers/notes/player_note.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Their places are stored. */
const noteSorts = ["name", "date", "color"] as const;
export type NoteSort = (typeof noteSorts)[number];

const colorRanks = ["red", "orange", "green", "z"];
const rankOf = (color: string) => colorRanks.indexOf(color) + 1 || colorRanks.length + 1;

const keyOf: Record<NoteSort, (note: PlayerNote) => string | number> = {
  name: ({ playerName, playerId }) => playerName?.toLowerCase() ?? playerId,
  date: ({ updatedAt }) => updatedAt.getTime(),
  color: ({ color }) => rankOf(color),
};

/** All notes as the list shows them: searched and sorted. */
export class NotesListState {
  query = "";
  sort: NoteSort = "name";
  ascending = true;
  private _isChosen = false;

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
    unawaited(this._restore(), "notes list");
  }

  get shown(): PlayerNote[] {
    const wanted = this.query.toLowerCase();
    const key = keyOf[this.sort];
    const direction = this.ascending ? 1 : -1;
    return [...the("PlayerNotesController").notes.values()]
      .filter((note) => shownName(note).toLowerCase().includes(wanted) || note.playerId.includes(wanted))
      .map((note) => ({ note, key: key(note) }))
      .sort((one, other) => (one.key < other.key ? -direction : one.key > other.key ? direction : 0))
      .map(({ note }) => note);
  }

  search(query: string) {
    this.query = query;
  }

  /** The sort in force turns round. */
  sortBy(sort: NoteSort) {
    this._isChosen = true;
    this.ascending = sort !== this.sort || !this.ascending;
    this.sort = sort;
    unawaited(prefs.setPlayerNotesSort(noteSorts.indexOf(sort)), "notes sort");
    unawaited(prefs.setPlayerNotesSortAscending(this.ascending), "notes sort");
  }

  private async _restore() {
    const sort = noteSorts[await prefs.getPlayerNotesSort()] ?? "name";
    const ascending = await prefs.getPlayerNotesSortAscending();
    runInAction(() => {
      if (!this._isChosen) Object.assign(this, { sort, ascending });
    });
  }
}
