const billion = 1_000_000_000;

/** What is wrong with a typed amount of cash; empty: nothing. */
export function cashProblem(text: string): string {
  if (text === "") return "This field cannot be empty";
  if (!/^\d+$/.test(text)) return "Invalid number";
  return Number(text) > billion ? "Max 1 billion!" : "";
}

/** Percent of a bar, and what that is in points once the bar's maximum is known. Above 100 it means: more than the maximum. */
export function barHint(percent: number, unit: string, most: number | null | undefined): string {
  const isAbove = percent >= 110;
  const text = isAbove ? "> max" : `${Math.round(percent)}%`;
  if (most == null) return text;
  return isAbove ? `${text}\n> ${most} ${unit}` : `${text}\n${Math.round((percent / 100) * most)} ${unit}`;
}
