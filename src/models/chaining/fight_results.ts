/** Results of the user's fights against a player, from which the next fight is estimated. */
export interface FightResults {
  /** Respect and fair-fight factor; -1 if unknown. */
  respectGain: number;
  fairFight: number;
  userWonOrDefended: boolean;
}

/** The values for a player whom the user has never fought. */
export const unknownFightResults: FightResults = { respectGain: -1, fairFight: -1, userWonOrDefended: true };
