/**
 * What others call of providers and controllers whose class is still to come. When it lands, its feature's `register.ts`
 * names it, and its line in the registry and its interface here go.
 */

/** The player's login to the game's website. */
export interface NativeUserProviderLike {
  loadPreferences(): Promise<void>;
  playerLastLoginMethod: "none" | "password" | "google" | "apple";
  playerSToken: string | null;
  eraseUserPreferences(): Promise<void>;
}

export interface NativeAuthProviderLike {
  loadPreferences(): Promise<void>;
  /** Milliseconds since the epoch; 0: the next page of the game renews the login. */
  lastAuthRedirect: number;
  /** Failures in a row. */
  authErrorCount: number;
  /** The browser logs the player in again when the game shows its login form. */
  tryAutomaticLogins: boolean;
  requestZendraRecurrentInitData(request: {
    playerId: number;
    sToken: string | null;
  }): Promise<{ success: boolean; message: string; retryable: boolean; statusCode: number | null; authUrl: string }>;
}
