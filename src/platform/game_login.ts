export type LoginMethod = "password" | "google" | "apple";

/** What the client may know about the user's login to the game's website. */
export interface StoredLoginSummary {
  email: string;
  method: LoginMethod;
  /** Whether the game's website no longer accepts the login. */
  isRefused?: boolean;
}

/**
 * The game's website refused the login. `refusalMessage`: its explanation, or null if there is none. `captchaRequired`:
 * the next attempt needs a solved captcha.
 */
export interface LoginRefusal {
  refusalMessage: string | null;
  captchaRequired: boolean;
}

/**
 * Logs the user in to the game's website. Passwords and tokens stay in the host and are only used for the player who
 * entered them. Calls reject if the game sends no valid response; the stored login then stays.
 */
export interface GameLogin {
  /** Returns the user's stored login, or null. Waits for a login in progress. */
  getStoredLogin(playerId: number): Promise<StoredLoginSummary | null>;
  /** Logs in with a password and stores the login, but not the password itself. */
  logInWithPassword(playerId: number, email: string, password: string): Promise<StoredLoginSummary | LoginRefusal>;
  /**
   * Logs in with a Google account and stores the login. Only the local game supports this; otherwise the call rejects
   * with "notConfigured".
   */
  logInWithGoogle(playerId: number): Promise<StoredLoginSummary | LoginRefusal>;
  /**
   * Returns a URL that logs the in-app browser in to the game. The caller appends the encoded URL of the page to open.
   * Null: no login is stored, or the game no longer accepts it.
   */
  createLoginUrlPrefix(playerId: number): Promise<string | null>;
  /** Deletes the stored login and cancels a login in progress. `exceptPlayerId`: keeps the login of this player. */
  deleteStoredLogin(exceptPlayerId?: number): Promise<void>;
}
