/** Prices at which the user gets an alert for a stock; null: no alert. */
export interface AlertPrices {
  gain: number | null;
  loss: number | null;
}

/** Formats a price with at least one decimal and without a currency sign: "25.0", "1234.56". */
export const formatWithMinOneDecimal = (price: number): string =>
  Number.isInteger(price) ? price.toFixed(1) : String(price);
export const roundToCents = (price: number): number => Math.round(price * 100) / 100;

const storedAlertPriceRegexSource = "(\\d+\\.?\\d{0,2}|n)";
const stockAlertEntryPattern = new RegExp(
  `^([A-Z]+)-G-${storedAlertPriceRegexSource}-L-${storedAlertPriceRegexSource}$`,
);
const parseStoredAlertPrice = (text: string) => (text === "n" ? null : Number(text));
const formatAlertPriceForStorage = (price: number | null) =>
  price === null ? "n" : formatWithMinOneDecimal(roundToCents(price));

/**
 * Parses a stock's alerts from the alert server, e.g. "ABC-G-25.0-L-n" (n: no alert). Returns null for invalid text.
 */
export function parseStockAlertEntry(entry: string): [acronym: string, prices: AlertPrices] | null {
  const [, acronym, gain, loss] = stockAlertEntryPattern.exec(entry) ?? [];
  return acronym && gain && loss
    ? [acronym, { gain: parseStoredAlertPrice(gain), loss: parseStoredAlertPrice(loss) }]
    : null;
}

/** Formats a stock's alerts for the alert server, e.g. "ABC-G-25.0-L-n". Returns null if both prices are null. */
export const formatStockAlertEntry = (acronym: string, { gain, loss }: AlertPrices): string | null =>
  gain === null && loss === null
    ? null
    : `${acronym}-G-${formatAlertPriceForStorage(gain)}-L-${formatAlertPriceForStorage(loss)}`;
