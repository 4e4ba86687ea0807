const integerFormat = new Intl.NumberFormat("en-US", { maximumFractionDigits: 0, signDisplay: "negative" });
const oneDecimalFormat = new Intl.NumberFormat("en-US", { minimumFractionDigits: 1, maximumFractionDigits: 1 });

/** Formats an integer: "1,234". */
export const formatInteger = (value: number): string => integerFormat.format(value);

/** Formats the integer part with two digits: "07" for 7 and for 7.9. */
export const padToTwoDigits = (value: number): string => String(Math.floor(value)).padStart(2, "0");

/** Formats a count with its unit: "1 day", "1,234 days". */
export const formatCountWithUnit = (count: number, unit: string): string =>
  `${formatInteger(count)} ${unit}${count === 1 ? "" : "s"}`;

/** Formats an amount of money: "-$1,234". */
export const formatDollars = (value: number): string => `${value < 0 ? "-" : ""}$${formatInteger(Math.abs(value))}`;

/** Shortens large numbers: "1.2K", "1.0M", "2.5B". */
export function formatBigNumbers(value: number): string {
  const absoluteValue = Math.abs(value);
  if (absoluteValue >= 1e9) return `${oneDecimalFormat.format(value / 1e9)}B`;
  if (absoluteValue >= 1e6) return `${oneDecimalFormat.format(value / 1e6)}M`;
  if (absoluteValue <= 999) return integerFormat.format(value);
  return `${oneDecimalFormat.format(value / 1e3)}K`;
}
