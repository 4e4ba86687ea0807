/**
 * A player's strength compared with the user's. Red: clearly stronger; orange: similar or unknown; green: clearly
 * weaker.
 */
export type StrengthColor = "red" | "orange" | "green";

/** Compares one battle stat of a player with the same stat of the user. */
export function getStatTone(value: number, userValue: number): StrengthColor {
  if (userValue < 1) return "orange";
  if (userValue >= value) return "green";
  return userValue * 1.15 > value ? "orange" : "red";
}

/** Compares a player's total battle stats with the user's total. */
export function getTotalStatsTone(value: number, userValue: number): StrengthColor {
  if (userValue < 1) return "orange";
  const similarityMargin = value * 0.1;
  if (value - similarityMargin > userValue) return "red";
  return userValue > value + similarityMargin ? "green" : "orange";
}
