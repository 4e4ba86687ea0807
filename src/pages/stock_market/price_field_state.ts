import { makeAutoObservable } from "mobx";
import { parseTypedDecimal, removeThousandsSeparators } from "../../utils/typed_numbers.ts";
import { formatWithMinOneDecimal, roundToCents } from "./price_alerts.ts";

/** Maximum length of the typed text, including a leading + or -. */
const maxPriceTextLength = 7;

const inputPatternsForGainAndLoss = { gain: /^\+?\d+([.,]\d{0,3})?/, loss: /^-?\d+([.,]\d{0,3})?/ };
const formatPriceWithoutTrailingZeros = (price: number) => String(roundToCents(price));
const parsePriceOrZero = (text: string) => parseTypedDecimal(text) ?? 0;

/**
 * Returns whether the point or comma in a price such as "1,150" may separate thousands, because 1150 is closer to the
 * current price than 1.15.
 */
function mayContainThousandsSeparator(text: string, currentPrice: number): boolean {
  const price = Math.abs(parsePriceOrZero(text));
  return /^[+-]?[1-9]\d{0,2}[.,]\d{3}$/.test(text) && (price * 1000) / currentPrice < currentPrice / price;
}

/**
 * State of a price alert's text field. The price is typed in dollars or as a percentage above or below the current
 * price.
 */
export class PriceFieldState {
  typedText: string;
  isTypedInPercent = false;
  /** Error message for the typed price; empty without an error. Cleared by the next input. */
  errorMessage = "";
  readonly alertType: "gain" | "loss";
  readonly #currentPrice: number;
  /**
   * Exact alert price from before a switch between dollars and percent, since the percentage is rounded. Null after new
   * input.
   */
  private _priceBeforeUnitChange: number | null = null;

  constructor(alertType: "gain" | "loss", price: number, alertPrice: number | null) {
    this.alertType = alertType;
    this.#currentPrice = price;
    this.typedText = alertPrice === null ? "" : formatPriceWithoutTrailingZeros(alertPrice);
    makeAutoObservable(this, { alertType: false }, { autoBind: true });
  }

  private get _plusOrMinusOne() {
    return this.alertType === "gain" ? 1 : -1;
  }

  /** Alert price in dollars; null if the field is empty. */
  get alertPrice(): number | null {
    if (this.typedText === "") return null;
    if (this._priceBeforeUnitChange !== null) return this._priceBeforeUnitChange;
    const number = parsePriceOrZero(this.typedText);
    return roundToCents(this.isTypedInPercent ? this.#currentPrice * (1 + number / 100) : Math.abs(number));
  }

  /**
   * Price suggested in an empty field: ten dollars above or below the current price, or five percent for shares up to
   * $20.
   */
  private get _suggestedPrice() {
    return roundToCents(
      this.#currentPrice + this._plusOrMinusOne * (this.#currentPrice > 20 ? 10 : this.#currentPrice / 20),
    );
  }

  /** Formats a price by its difference from the current price, e.g. "+10.00" for 10% above it. */
  private _formatPriceAsPercentChange(price: number): string {
    const percent = this.#currentPrice > 0 ? (price * 100) / this.#currentPrice - 100 : 0;
    return `${percent > 0 ? "+" : ""}${percent.toFixed(2)}`;
  }

  /** The alert price in the other unit: "$220.00" while percent is typed, "+10.00%" while dollars are typed. */
  get textInOtherUnit(): string {
    const price = this.alertPrice ?? this._suggestedPrice;
    return this.isTypedInPercent ? `$${price.toFixed(2)}` : `${this._formatPriceAsPercentChange(price)}%`;
  }
  get placeholder(): string {
    return this.isTypedInPercent
      ? this._formatPriceAsPercentChange(this._suggestedPrice)
      : formatPriceWithoutTrailingZeros(this._suggestedPrice);
  }
  /** Whether the price may be meant in thousands. `setTypedText` keeps a third decimal only then. */
  private get _isAmbiguous() {
    return /[.,]\d{3}$/.test(this.typedText);
  }
  /** Whether the price is ambiguous, a gain alert isn't above the current price, or a loss alert isn't below it. */
  get isPriceInvalid() {
    const { alertPrice } = this;
    if (alertPrice === null) return false;
    if (this._isAmbiguous) return true;
    return this.alertType === "gain"
      ? alertPrice <= this.#currentPrice
      : alertPrice >= this.#currentPrice || alertPrice <= 0;
  }

  /**
   * Replaces the typed text. Removes "$", spaces and anything after a valid number, and a third decimal unless it is
   * ambiguous. Text without a number is refused, as an empty field would delete the alert.
   */
  setTypedText(text: string) {
    const compactText = removeThousandsSeparators(text);
    const typedNumber = inputPatternsForGainAndLoss[this.alertType].exec(compactText)?.[0] ?? "";
    this.errorMessage = typedNumber === "" && !/^[+-]?$/.test(compactText) ? "Invalid value!" : "";
    if (this.errorMessage !== "") return;
    this._priceBeforeUnitChange = null;
    let number = typedNumber;
    if (this.isTypedInPercent || !mayContainThousandsSeparator(number, this.#currentPrice))
      number = number.replace(/([.,]\d\d)\d$/, "$1");
    // A price that is far below the current one without the thousands can't be meant for a gain.
    else if (this.alertType === "gain") number = number.replace(/[.,]/, "");
    number = number.slice(0, maxPriceTextLength);
    const requiredSign = this.alertType === "gain" ? "+" : "-";
    this.typedText =
      this.isTypedInPercent && number !== "" && !number.startsWith(requiredSign) ? requiredSign + number : number;
  }
  clearText() {
    this.setTypedText("");
  }

  /** Switches between dollars and percent without changing the alert price. Shows an error if that is ambiguous. */
  toggleUnit() {
    if (this._isAmbiguous) return void this.checkPriceAndShowError();
    const { alertPrice } = this;
    this.isTypedInPercent = !this.isTypedInPercent;
    this.errorMessage = "";
    this._priceBeforeUnitChange = alertPrice;
    if (alertPrice !== null)
      this.typedText = this.isTypedInPercent
        ? this._formatPriceAsPercentChange(alertPrice)
        : formatPriceWithoutTrailingZeros(alertPrice);
  }

  /** Returns whether the price is valid; otherwise also sets the field's error message. */
  checkPriceAndShowError(): boolean {
    const { alertPrice, isPriceInvalid } = this;
    // An empty field with an error has refused a text. Saving it would delete the alert.
    if (alertPrice === null) return this.errorMessage === "";
    if (!isPriceInvalid) return true;
    if (this._isAmbiguous) this.errorMessage = `Unclear: type ${this.typedText.replace(/[.,]/, "")} or ${alertPrice}!`;
    else if (this.alertType === "gain")
      this.errorMessage = `Must be above ${formatWithMinOneDecimal(this.#currentPrice)}!`;
    else
      this.errorMessage =
        alertPrice <= 0 ? "Must be above $0!" : `Must be below ${formatWithMinOneDecimal(this.#currentPrice)}!`;
    return false;
  }
}
