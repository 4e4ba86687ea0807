/** A non-player character that can be attacked for loot. */
export interface LootModel {
  id: string;
  name: string;
  /** When the character leaves or left hospital, in epoch seconds. Determines when each loot level begins. */
  hospout: number;
  status: "hospitalized" | "loot";
}

/** The next joint attack that the loot rangers have planned. */
export interface LootSchedule {
  /** When the attack begins, in epoch milliseconds; 0 if none is planned. */
  nextAttackAt: number;
  isAttackOngoing: boolean;
  /** Why no attack is planned. */
  pauseReason: string;
  /** The characters to attack, in order. */
  npcs: readonly { id: string; name: string }[];
}
