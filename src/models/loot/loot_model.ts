/** Somebody whom the game itself plays and who can be attacked for loot. */
export interface LootModel {
  id: string;
  name: string;
  /** Unix seconds of the release from hospital, past or to come: all levels follow from it. */
  hospout: number;
  status: "hospitalized" | "loot";
}

/** The next attack of those who attack together. */
export interface LootSchedule {
  /** In milliseconds since the epoch; 0: none is set. */
  next: number;
  isOngoing: boolean;
  /** What looting waits for while no attack is set. */
  reason: string;
  /** In the order of the attack. */
  npcs: readonly { id: string; name: string }[];
}
