/** Where a player in a chain gets medical items. */
export interface HealingPages {
  readonly description: string;
  readonly url: string;
}
