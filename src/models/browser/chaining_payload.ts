/** The series of attacks that a chaining browser walks. The four lists have the same length, at least 1. */
export interface ChainingPayload {
  /** Player ids as decimal text, in attack order. */
  attackIdList: string[];
  attackNameList: (string | null)[];
  /** Null or "": no note. */
  attackNotesList: (string | null)[];
  /** "red", "orange", "green", or "z" or null for none. */
  attackNotesColorList: (string | null)[];
  /** Who came before them, and whose list doesn't know yet. */
  attackedBefore?: readonly string[];
  /** The attacked ids go to the war roster, not to the target list. */
  warMembers?: boolean;
  /** The attacked ids are reported to no list. */
  skipUpdateAfterAttacks?: boolean;
  showNotes: boolean;
  showBlankNotes: boolean;
  /** Looks the next target up first, to tell when it was online and its faction. */
  showOnlineFactionWarning: boolean;
}
