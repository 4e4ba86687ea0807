export type LoginMethod = "password" | "google" | "apple";

/** What the client may know about the user's login to the game's website. */
export interface StoredLoginSummary {
  email: string;
  method: LoginMethod;
  /** Whether the game's website no longer accepts the login. */
  isRefused?: boolean;
}

/**
 * The game's website refused the login. `refusal`: its explanation. `captchaRequired`: the next attempt needs a solved
 * captcha.
 */
export interface LoginRefusal {
  refusal: string | null;
  captchaRequired: boolean;
}

/**
 * Logs the player in to the game's website. Passwords and tokens stay in the host and are only used for the player who
 * entered them. Calls reject if the game sends no valid response; the stored login then stays.
 */
export interface GameLogin {
  /** Returns the user's stored login, or null. Waits for a login in progress. */
  getStoredLogin(playerId: number): Promise<StoredLoginSummary | null>;
  /** Logs in with a password, which isn't stored. */
  logIn(playerId: number, email: string, password: string): Promise<StoredLoginSummary | LoginRefusal>;
  /**
   * Logs in with an account of another website. Only the local game supports this; otherwise the call rejects with
   * "notConfigured".
   */
  logInWithGoogle(playerId: number): Promise<StoredLoginSummary | LoginRefusal>;
  /**
   * Returns a URL that logs the browser in. The caller appends the encoded URL of the page to open. Null: the game no
   * longer accepts the login.
   */
  createLoginUrl(playerId: number): Promise<string | null>;
  /** Deletes the stored login and cancels a login in progress. `exceptPlayerId`: keeps the login of this player. */
  deleteStoredLogin(exceptPlayerId?: number): Promise<void>;
}
