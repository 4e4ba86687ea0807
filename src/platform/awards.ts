/**
 * The user's awards on the community's website. The host signs in there and keeps the session. `key` is the user's
 * API key for the game. Calls return the website's JSON, and reject with "refused" if the website doesn't know the key,
 * and with "notConfigured" if it refuses the app's own login.
 */
export interface AwardsWebsite {
  fetchAwardsJson(key: string): Promise<string>;
  /** Pins the award, or removes its pin. */
  togglePin(key: string, awardId: string): Promise<string>;
  /** Ends the host's session on the community's website. */
  signOut(): Promise<void>;
}
