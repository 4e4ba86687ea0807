/**
 * The player's awards on the community's website. The host signs in there and keeps the session. Results are the
 * website's JSON. Calls reject with "refused" if the website doesn't know the player with this key.
 */
export interface Awards {
  list(key: string): Promise<string>;
  /** Pins the award, or removes its pin. */
  togglePin(key: string, awardId: string): Promise<string>;
  signOut(): Promise<void>;
}
