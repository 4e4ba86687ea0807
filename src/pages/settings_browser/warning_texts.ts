const maxMinimumCash = 1_000_000_000;

/** Returns an error message for the typed amount of cash, or "" if it is valid. */
export function validateMinimumCash(text: string): string {
  if (text === "") return "This field cannot be empty";
  if (!/^\d+$/.test(text)) return "Invalid number";
  return Number(text) > maxMinimumCash ? "Max 1 billion!" : "";
}

/**
 * Formats a threshold in percent and, if the bar's maximum is known, in points. 110 or more means "above the maximum".
 */
export function formatBarThreshold(percent: number, unit: string, maximum: number | null | undefined): string {
  const isAboveMaximum = percent >= 110;
  const text = isAboveMaximum ? "> max" : `${Math.round(percent)}%`;
  if (maximum == null) return text;
  return isAboveMaximum ? `${text}\n> ${maximum} ${unit}` : `${text}\n${Math.round((percent / 100) * maximum)} ${unit}`;
}
