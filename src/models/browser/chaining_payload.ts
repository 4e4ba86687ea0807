/** A series of attacks, which the browser opens one after another. The four lists have the same length, at least 1. */
export interface ChainingPayload {
  /** Player ids as decimal text, in attack order. */
  attackIdList: string[];
  attackNameList: (string | null)[];
  /** Texts about the targets, such as estimates; null or "" means none. */
  attackNotesList: (string | null)[];
  /**
   * Colours of the texts: "red", "orange" or "green"; "z" means none. With null, the user's current note on the target
   * follows the text, in the note's colour.
   */
  attackNotesColorList: (string | null)[];
  /** Ids of targets that were attacked in this series and whose cards haven't been refreshed since. */
  previouslyAttackedIds?: readonly string[];
  /** When the user last opened an attack of this series, in epoch milliseconds. Not set before the series starts. */
  lastAttackTime?: number;
  /**
   * Whether the targets come from the war page's list of faction members. After the attacks, that list is refreshed
   * instead of the user's target list.
   */
  warMembers?: boolean;
  /** Whether no list is refreshed after the attacks. */
  skipUpdateAfterAttacks?: boolean;
  /** Whether a target's note is shown when its attack page opens. */
  showNotes: boolean;
  /** Whether "No note" is shown for targets without a note. */
  showBlankNotes: boolean;
  /**
   * Whether the note also says when the target was last online, and in which faction they are. Has no effect with
   * `warMembers`.
   */
  showOnlineFactionWarning: boolean;
}
