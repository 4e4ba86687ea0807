/** A boss (NPC) that players attack for loot. */
export interface LootModel {
  id: string;
  name: string;
  /** When the boss leaves or left hospital, in epoch seconds. Determines when each loot level begins. */
  hospout: number;
  status: "hospitalized" | "loot";
}

/** The next joint attack on bosses, as planned by the Loot Rangers, a group of players. */
export interface LootRangersSchedule {
  /** When the attack begins, in epoch milliseconds; 0 if none is planned. */
  scheduledAttackAtMs: number;
  /** Whether an attack without a planned time is in progress. Use `hasRangersAttackStarted` for all attacks. */
  isUnscheduledAttackOngoing: boolean;
  /** What has to happen before the attacks resume, such as "everybody has left hospital"; empty if unknown. */
  resumeConditionText: string;
  /** The bosses to attack, in order. */
  npcsInAttackOrder: readonly { id: string; name: string }[];
}
