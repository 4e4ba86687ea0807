export type LoginMethod = "password" | "google" | "apple";

/** What the page may know of the player's login to the game's website. */
export interface KnownLogin {
  email: string;
  method: LoginMethod;
  /** The game's website no longer takes it. */
  isRefused?: boolean;
}

/** The game doesn't let the player in: its own words, and whether it wants a captcha solved before the next attempt. */
export interface LoginRefusal {
  refusal: string | null;
  captchaRequired: boolean;
}

/**
 * The player's login to the game's website. Its secrets stay in the host, for the player who entered them and nobody else.
 * A call rejects where the game gives no proper answer: that refuses nothing, and what is kept stays.
 */
export interface GameLogin {
  /** Null: this player has none. It waits for a login that is under way. */
  known(playerId: number): Promise<KnownLogin | null>;
  /** The password is used for this one request and kept nowhere. */
  logIn(playerId: number, email: string, password: string): Promise<KnownLogin | LoginRefusal>;
  /** By the account of another site, which the small game plays; beside the real one it is "notConfigured". */
  logInWithGoogle(playerId: number): Promise<KnownLogin | LoginRefusal>;
  /**
   * An address that logs the browser in, once the encoded address of the page to open stands behind it. Null: the game no
   * longer takes this login.
   */
  renew(playerId: number): Promise<string | null>;
  /** Also what is still under way. `except`: what is this player's stays. */
  forget(except?: number): Promise<void>;
}
