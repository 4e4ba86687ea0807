/** Red: clearly stronger than the player; orange: about as strong, or nobody can say; green: clearly weaker. */
export type StrengthTone = "red" | "orange" | "green";

/** Somebody's battle stats beside the player's own total. */
export function toneOf(value: number, own: number): StrengthTone {
  if (own < 1) return "orange";
  const margin = value * 0.1;
  if (value - margin > own) return "red";
  return own > value + margin ? "green" : "orange";
}
