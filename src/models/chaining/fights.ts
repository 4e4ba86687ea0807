/** What the player's own fights with somebody say about the next one. */
export interface Fights {
  /** Both -1 until known. */
  respectGain: number;
  fairFight: number;
  userWonOrDefended: boolean;
}

/** Nobody has fought them yet. */
export const noFights: Fights = { respectGain: -1, fairFight: -1, userWonOrDefended: true };
