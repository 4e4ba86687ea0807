/** Red: clearly stronger than the player; orange: about as strong, or nobody can say; green: clearly weaker. */
export type StrengthTone = "red" | "orange" | "green";

/** One of somebody's battle stats beside the same one of the player. */
export function toneOfStat(value: number, own: number): StrengthTone {
  if (own < 1) return "orange";
  if (own >= value) return "green";
  return own * 1.15 > value ? "orange" : "red";
}

/** Somebody's battle stats beside the player's own total. */
export function toneOf(value: number, own: number): StrengthTone {
  if (own < 1) return "orange";
  const margin = value * 0.1;
  if (value - margin > own) return "red";
  return own > value + margin ? "green" : "orange";
}
