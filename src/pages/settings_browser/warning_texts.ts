/**
 * Formats a threshold in percent and, if the bar's maximum is known, in points. 110 or more means "above the maximum".
 */
export function formatBarThreshold(percent: number, unit: string, maximum: number | null | undefined): string {
  const isAboveMaximum = percent >= 110;
  const text = isAboveMaximum ? "> max" : `${Math.round(percent)}%`;
  if (maximum == null) return text;
  return isAboveMaximum ? `${text}\n> ${maximum} ${unit}` : `${text}\n${Math.round((percent / 100) * maximum)} ${unit}`;
}
