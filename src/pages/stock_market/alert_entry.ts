/** At which prices the player wants to hear of a stock; null: not for that. */
export interface AlertPrices {
  gain: number | null;
  loss: number | null;
}

/** "25.0", "1234.56" */
export const formatPrice = (price: number): string => (Number.isInteger(price) ? price.toFixed(1) : String(price));
export const roundToCents = (price: number): number => Math.round(price * 100) / 100;

const pricePattern = "(\\d+\\.?\\d{0,2}|n)";
const entryPattern = new RegExp(`^([A-Z]+)-G-${pricePattern}-L-${pricePattern}$`);
const parsePrice = (text: string) => (text === "n" ? null : Number(text));
const formatAlertPrice = (price: number | null) => (price === null ? "n" : formatPrice(roundToCents(price)));

/** The alert server's form: "ABC-G-25.0-L-n". Null: nobody can read it. */
export function parseAlertEntry(entry: string): [acronym: string, prices: AlertPrices] | null {
  const [, acronym, gain, loss] = entryPattern.exec(entry) ?? [];
  return acronym && gain && loss ? [acronym, { gain: parsePrice(gain), loss: parsePrice(loss) }] : null;
}

/** Null: there is nothing to be told of. */
export const formatAlertEntry = (acronym: string, { gain, loss }: AlertPrices): string | null =>
  gain === null && loss === null ? null : `${acronym}-G-${formatAlertPrice(gain)}-L-${formatAlertPrice(loss)}`;
