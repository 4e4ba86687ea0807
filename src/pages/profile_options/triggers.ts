export type Bar = "energy" | "nerve";

/** The lowest level that an alert can wait for. */
export const lowest: Record<Bar, number> = { energy: 10, nerve: 2 };

/** What is wrong with a level that the player typed; empty: nothing. */
export function triggerFault(text: string, min: number, max: number): string {
  if (text.trim() === "") return "Cannot be empty!";
  if (!/^\s*\d+\s*$/.test(text)) return "Invalid value!";
  if (Number(text) < min) return `Min is ${min}!`;
  return Number(text) > max ? `Max is ${max}!` : "";
}
