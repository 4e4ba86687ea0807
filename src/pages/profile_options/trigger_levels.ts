export type BarWithTriggerLevel = "energy" | "nerve";

/** Lowest selectable level for energy and nerve notifications. */
export const minTriggerLevels: Record<BarWithTriggerLevel, number> = { energy: 10, nerve: 2 };

/** Returns an error message for the typed level, or "" if it is valid. */
export function getTriggerLevelError(text: string, minLevel: number, maxLevel: number): string {
  if (text.trim() === "") return "Cannot be empty!";
  if (!/^\s*\d+\s*$/.test(text)) return "Invalid value!";
  if (Number(text) < minLevel) return `Min is ${minLevel}!`;
  return Number(text) > maxLevel ? `Max is ${maxLevel}!` : "";
}
