/** One of the game's web pages with medical items, which the user can open between two attacks. */
export interface HealingPages {
  readonly description: string;
  readonly url: string;
}
