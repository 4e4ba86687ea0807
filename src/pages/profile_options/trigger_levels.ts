export type BarWithTriggerLevel = "energy" | "nerve";

/** Lowest selectable level for energy and nerve notifications. */
export const minTriggerLevels: Record<BarWithTriggerLevel, number> = { energy: 10, nerve: 2 };
