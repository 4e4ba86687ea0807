const formatScaled = (value: number, unit: number, decimals: number, letter: string) =>
  `${(value / unit).toFixed(decimals)}${letter}`.replace(`.0${letter}`, letter);

/** Formats money with few characters: "1.5K", "150K", "2.5M", "1B". Amounts below a thousand look like "500.0". */
export function formatProfit(value: number): string {
  const absoluteValue = Math.abs(value);
  if (absoluteValue < 999) return Number.isInteger(value) ? value.toFixed(1) : String(value);
  if (absoluteValue < 99_999) return formatScaled(value, 1e3, 1, "K");
  if (absoluteValue < 999_999) return formatScaled(value, 1e3, 0, "K").replace("1000K", "1M");
  if (absoluteValue < 999_999_999) return formatScaled(value, 1e6, 1, "M").replace("1000M", "1B");
  return formatScaled(value, 1e9, 1, "B");
}
