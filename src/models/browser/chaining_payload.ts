/** A series of attacks, which the browser opens one after another. The four lists have the same length, at least 1. */
export interface ChainingPayload {
  /** Player ids as decimal text, in attack order. */
  attackIdList: string[];
  attackNameList: (string | null)[];
  /** Notes on the targets; null or "" means none. */
  attackNotesList: (string | null)[];
  /** Colours of the notes: "red", "orange" or "green"; "z" or null means none. */
  attackNotesColorList: (string | null)[];
  /** Ids of targets attacked earlier in this series whose cards haven't been refreshed yet. */
  previouslyAttackedIds?: readonly string[];
  /**
   * Whether the targets are members of a war faction. After the attacks, their war cards are refreshed instead of the
   * list of targets.
   */
  warMembers?: boolean;
  /** Whether no list is refreshed after the attacks. */
  skipUpdateAfterAttacks?: boolean;
  showNotes: boolean;
  showBlankNotes: boolean;
  /** Whether to check before each attack when the target was last online and which faction it belongs to. */
  showOnlineFactionWarning: boolean;
}
