const whole = new Intl.NumberFormat("en-US", { maximumFractionDigits: 0, signDisplay: "negative" });
const tenth = new Intl.NumberFormat("en-US", { minimumFractionDigits: 1, maximumFractionDigits: 1 });

/** "1,234" */
export const grouped = (value: number): string => whole.format(value);

/** "07", also for 7.9 */
export const two = (value: number): string => String(Math.floor(value)).padStart(2, "0");

/** "1 day", "1,234 days" */
export const counted = (count: number, unit: string): string => `${grouped(count)} ${unit}${count === 1 ? "" : "s"}`;

/** "-$1,234" */
export const dollars = (value: number): string => `${value < 0 ? "-" : ""}$${grouped(Math.abs(value))}`;

/** "1.2K", "1.0M", "2.5B" */
export function formatBigNumbers(value: number): string {
  const size = Math.abs(value);
  if (size >= 1e9) return `${tenth.format(value / 1e9)}B`;
  if (size >= 1e6) return `${tenth.format(value / 1e6)}M`;
  if (size <= 999) return whole.format(value);
  return `${tenth.format(value / 1e3)}K`;
}
