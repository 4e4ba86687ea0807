/**
 * The player's awards at the community site. The host signs in there by itself and keeps the session. Answers are the
 * site's own, in JSON; "refused": it doesn't know the player with this key.
 */
export interface Awards {
  list(key: string): Promise<string>;
  /** Pins the award, or takes its pin off. */
  togglePin(key: string, awardId: string): Promise<string>;
  signOut(): Promise<void>;
}
