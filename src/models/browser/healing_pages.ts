/** A web page of the game where the user gets medical items during a chain. */
export interface HealingPages {
  readonly description: string;
  readonly url: string;
}
