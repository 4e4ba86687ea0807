import type { GamePageKind } from "../../../services/game_page.ts";

export interface PageValueSource<A, G = undefined> {
  gamePages: readonly GamePageKind[];
  /**
   * Reads the value from the web page. Runs there as text, so it can't use anything outside itself. Returns `undefined`
   * while the web page doesn't show the value yet; it is then called again.
   */
  readValue(given: G): A | undefined;
  /** Returns the argument for `readValue`. */
  getArgument?(): G;
  /** Returns false while a setting makes the value unnecessary. The web page isn't read then. */
  isEnabled?(): boolean;
}

/** A value read from the current web page. It is reset when another page, trade or player is opened. */
export interface ObservablePageValue<A> {
  readonly value: A | null;
  /** Whether the current web page has returned a value, which may be null. */
  readonly isValueKnown: boolean;
}
