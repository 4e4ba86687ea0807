import { makeAutoObservable } from "mobx";
import { formatPrice, roundToCents } from "./alert_entry.ts";

/** At most so many signs fit, the sign before the number included. */
export const maxPriceLength = 7;

const inputPatterns = { gain: /^\+?\d+([.,]\d{0,2})?/, loss: /^-?\d+([.,]\d{0,2})?/ };
const formatWithoutZeros = (price: number) => String(roundToCents(price));

/** One of the two prices in the dialog: typed in dollars, or in percent of today's price. */
export class PriceField {
  text: string;
  isPercent = false;
  /** What is wrong with it; it goes as soon as the player types on. */
  error = "";
  readonly side: "gain" | "loss";
  private readonly _currentPrice: number;
  /** What was typed before a turn: in percent it may not be exact. */
  private _priceBeforeUnitChange: number | null = null;

  constructor(side: "gain" | "loss", price: number, alert: number | null) {
    this.side = side;
    this._currentPrice = price;
    this.text = alert === null ? "" : formatWithoutZeros(alert);
    makeAutoObservable<this, "_currentPrice">(this, { side: false, _currentPrice: false }, { autoBind: true });
  }

  private get _sign() {
    return this.side === "gain" ? 1 : -1;
  }

  /** In dollars; null: the field is empty. */
  get alertPrice(): number | null {
    if (this.text === "") return null;
    if (this._priceBeforeUnitChange !== null) return this._priceBeforeUnitChange;
    const number = Number(this.text.replace(",", ".")) || 0;
    return roundToCents(this.isPercent ? this._currentPrice * (1 + number / 100) : Math.abs(number));
  }

  /** What an empty field proposes: ten dollars away, or five percent where a share costs little. */
  private get _suggestedPrice() {
    return roundToCents(this._currentPrice + this._sign * (this._currentPrice > 20 ? 10 : this._currentPrice / 20));
  }

  private _formatPercent(price: number): string {
    const percent = this._currentPrice > 0 ? (price * 100) / this._currentPrice - 100 : 0;
    return `${percent > 0 ? "+" : ""}${percent.toFixed(2)}`;
  }

  /** "$220.00", "+10.00%": the same price the other way. */
  get textInOtherUnit(): string {
    const price = this.alertPrice ?? this._suggestedPrice;
    return this.isPercent ? `$${price.toFixed(2)}` : `${this._formatPercent(price)}%`;
  }
  get placeholder(): string {
    return this.isPercent ? this._formatPercent(this._suggestedPrice) : formatWithoutZeros(this._suggestedPrice);
  }
  /** It lies on the wrong side of today's price. */
  get isOutOfRange() {
    const { alertPrice } = this;
    if (alertPrice === null) return false;
    return this.side === "gain"
      ? alertPrice <= this._currentPrice
      : alertPrice >= this._currentPrice || alertPrice <= 0;
  }

  /** What is no number stays out of the field. */
  setText(text: string) {
    this.error = "";
    this._priceBeforeUnitChange = null;
    const number = inputPatterns[this.side].exec(text)?.[0] ?? "";
    const sign = this.side === "gain" ? "+" : "-";
    this.text = this.isPercent && number !== "" && !number.startsWith(sign) ? sign + number : number;
  }
  clear() {
    this.setText("");
  }

  /** Changes between dollars and percent; the price stays. */
  toggleUnit() {
    const { alertPrice } = this;
    this.isPercent = !this.isPercent;
    this.error = "";
    this._priceBeforeUnitChange = alertPrice;
    if (alertPrice !== null)
      this.text = this.isPercent ? this._formatPercent(alertPrice) : formatWithoutZeros(alertPrice);
  }

  /** False: the field says what is wrong. */
  validate(): boolean {
    const { alertPrice, isOutOfRange } = this;
    if (alertPrice === null || !isOutOfRange) return true;
    if (this.side === "gain") this.error = `Must be above ${formatPrice(this._currentPrice)}!`;
    else this.error = alertPrice <= 0 ? "Must be above $0!" : `Must be below ${formatPrice(this._currentPrice)}!`;
    return false;
  }
}
