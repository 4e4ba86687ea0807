import type { GamePageName } from "../../../services/game_page.ts";

export interface Question<A, G = undefined> {
  on: readonly GamePageName[];
  /**
   * Runs in the page: its text is taken, so it is no method and uses nothing from outside itself. Undefined: the page
   * doesn't have it yet, and is asked again soon.
   */
  read(given: G): A | undefined;
  /** What it is given. */
  given?(): G;
  /** False: the player has it off, and the page isn't asked. */
  isWanted?(): boolean;
}

/** What is known of the page at hand. Another page, trade or player starts with nothing again. */
export interface Answer<A> {
  readonly answer: A | null;
  /** False: the page hasn't said yet. */
  readonly isTold: boolean;
}
