/** What the user's earlier fights with a player say about the next one. */
export interface ExpectedRespectAndLatestResult {
  /** Respect that the user would gain by a win, and the fair-fight factor. -1 means unknown. */
  respectGain: number;
  fairFight: number;
  /** Whether the user won the latest fight, as attacker or defender. */
  userWonOrDefended: boolean;
}

/** The values for a player with whom no fights of the user are known. */
export const defaultRespectAndLatestResult: ExpectedRespectAndLatestResult = {
  respectGain: -1,
  fairFight: -1,
  userWonOrDefended: true,
};
