/** At which prices the player wants to hear of a stock; null: not for that. */
export interface AlertPrices {
  gain: number | null;
  loss: number | null;
}

/** "25.0", "1234.56" */
export const priceText = (price: number): string => (Number.isInteger(price) ? price.toFixed(1) : String(price));
export const cents = (price: number): number => Math.round(price * 100) / 100;

const price = "(\\d+\\.?\\d{0,2}|n)";
const form = new RegExp(`^([A-Z]+)-G-${price}-L-${price}$`);
const read = (text: string) => (text === "n" ? null : Number(text));
const written = (price: number | null) => (price === null ? "n" : priceText(cents(price)));

/** The alert server's form: "ABC-G-25.0-L-n". Null: nobody can read it. */
export function readAlertEntry(entry: string): [acronym: string, prices: AlertPrices] | null {
  const [, acronym, gain, loss] = form.exec(entry) ?? [];
  return acronym && gain && loss ? [acronym, { gain: read(gain), loss: read(loss) }] : null;
}

/** Null: there is nothing to be told of. */
export const alertEntry = (acronym: string, { gain, loss }: AlertPrices): string | null =>
  gain === null && loss === null ? null : `${acronym}-G-${written(gain)}-L-${written(loss)}`;
