import { makeAutoObservable, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { getPlayerDisplayName, type PlayerNote } from "../../providers/notes/player_note.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Sort orders of the notes. The settings store an index into this list, so its order must not change. */
const noteSortCriteria = ["name", "date", "color"] as const;
export type NoteSortCriterion = (typeof noteSortCriteria)[number];

const colorSortOrder = ["red", "orange", "green", "z"];
const getColorRank = (color: string) => colorSortOrder.indexOf(color) + 1 || colorSortOrder.length + 1;

const sortValueGetters: Record<NoteSortCriterion, (note: PlayerNote) => string | number> = {
  name: ({ playerName, playerId }) => playerName?.toLowerCase() ?? playerId,
  date: ({ updatedAt }) => updatedAt.getTime(),
  color: ({ color }) => getColorRank(color),
};

/** State of the notes list: the search text, the sort order and the notes to show. */
export class NotesListState {
  query = "";
  sortCriterion: NoteSortCriterion = "name";
  isAscending = true;
  private _hasUserSorted = false;

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
    unawaited(this._restoreSort(), "notes list");
  }

  get sortedNotesOfMatchingPlayers(): PlayerNote[] {
    const searchText = this.query.toLowerCase();
    const getKey = sortValueGetters[this.sortCriterion];
    const direction = this.isAscending ? 1 : -1;
    return [...the("PlayerNotesController").notes.values()]
      .filter(
        (note) => getPlayerDisplayName(note).toLowerCase().includes(searchText) || note.playerId.includes(searchText),
      )
      .map((note) => ({ note, key: getKey(note) }))
      .sort((one, other) => (one.key < other.key ? -direction : one.key > other.key ? direction : 0))
      .map(({ note }) => note);
  }

  setQuery(query: string) {
    this.query = query;
  }

  /** Sorts the notes by this field, or reverses the order if they are already sorted by it. */
  sortOrReverseAndSave(sort: NoteSortCriterion) {
    this._hasUserSorted = true;
    this.isAscending = sort !== this.sortCriterion || !this.isAscending;
    this.sortCriterion = sort;
    unawaited(prefs.setPlayerNotesSort(noteSortCriteria.indexOf(sort)), "notes sort");
    unawaited(prefs.setPlayerNotesSortAscending(this.isAscending), "notes sort");
  }

  private async _restoreSort() {
    const sort = noteSortCriteria[await prefs.getPlayerNotesSort()] ?? "name";
    const isAscending = await prefs.getPlayerNotesSortAscending();
    runInAction(() => {
      if (!this._hasUserSorted) Object.assign(this, { sortCriterion: sort, isAscending });
    });
  }
}
