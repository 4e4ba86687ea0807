/** Prices at which the user gets an alert for a stock; null: no alert. */
export interface AlertPrices {
  gain: number | null;
  loss: number | null;
}

/** Formats a price with at least one decimal: "25.0", "1234.56". */
export const formatPrice = (price: number): string => (Number.isInteger(price) ? price.toFixed(1) : String(price));
export const roundToCents = (price: number): number => Math.round(price * 100) / 100;

const pricePattern = "(\\d+\\.?\\d{0,2}|n)";
const priceAlertsPattern = new RegExp(`^([A-Z]+)-G-${pricePattern}-L-${pricePattern}$`);
const parseAlertPrice = (text: string) => (text === "n" ? null : Number(text));
const formatAlertPrice = (price: number | null) => (price === null ? "n" : formatPrice(roundToCents(price)));

/** Parses an entry of the alert server, e.g. "ABC-G-25.0-L-n". Returns null if the entry is invalid. */
export function parsePriceAlerts(entry: string): [acronym: string, prices: AlertPrices] | null {
  const [, acronym, gain, loss] = priceAlertsPattern.exec(entry) ?? [];
  return acronym && gain && loss ? [acronym, { gain: parseAlertPrice(gain), loss: parseAlertPrice(loss) }] : null;
}

/** Formats a stock's alerts for the alert server, e.g. "ABC-G-25.0-L-n". Returns null if both prices are null. */
export const formatPriceAlerts = (acronym: string, { gain, loss }: AlertPrices): string | null =>
  gain === null && loss === null ? null : `${acronym}-G-${formatAlertPrice(gain)}-L-${formatAlertPrice(loss)}`;
