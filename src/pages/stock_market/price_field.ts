import { makeAutoObservable } from "mobx";
import { cents, priceText } from "./alert_entry.ts";

/** At most so many signs fit, the sign before the number included. */
export const mostSigns = 7;

const typed = { gain: /^\+?\d+([.,]\d{0,2})?/, loss: /^-?\d+([.,]\d{0,2})?/ };
const withoutZeros = (price: number) => String(cents(price));

/** One of the two prices in the dialog: typed in dollars, or in percent of today's price. */
export class PriceField {
  text: string;
  isPercent = false;
  /** What is wrong with it; it goes as soon as the player types on. */
  fault = "";
  readonly side: "gain" | "loss";
  private readonly _price: number;
  /** What was typed before a turn: in percent it may not be exact. */
  private _turned: number | null = null;

  constructor(side: "gain" | "loss", price: number, alert: number | null) {
    this.side = side;
    this._price = price;
    this.text = alert === null ? "" : withoutZeros(alert);
    makeAutoObservable<this, "_price">(this, { side: false, _price: false }, { autoBind: true });
  }

  private get _sign() {
    return this.side === "gain" ? 1 : -1;
  }

  /** In dollars; null: the field is empty. */
  get alert(): number | null {
    if (this.text === "") return null;
    if (this._turned !== null) return this._turned;
    const number = Number(this.text.replace(",", ".")) || 0;
    return cents(this.isPercent ? this._price * (1 + number / 100) : Math.abs(number));
  }

  /** What an empty field proposes: ten dollars away, or five percent where a share costs little. */
  private get _proposal() {
    return cents(this._price + this._sign * (this._price > 20 ? 10 : this._price / 20));
  }

  private _percentOf(price: number): string {
    const percent = this._price > 0 ? (price * 100) / this._price - 100 : 0;
    return `${percent > 0 ? "+" : ""}${percent.toFixed(2)}`;
  }

  /** "$220.00", "+10.00%": the same price the other way. */
  get otherWay(): string {
    const price = this.alert ?? this._proposal;
    return this.isPercent ? `$${price.toFixed(2)}` : `${this._percentOf(price)}%`;
  }
  get placeholder(): string {
    return this.isPercent ? this._percentOf(this._proposal) : withoutZeros(this._proposal);
  }
  /** It lies on the wrong side of today's price. */
  get isDoubtful() {
    const { alert } = this;
    if (alert === null) return false;
    return this.side === "gain" ? alert <= this._price : alert >= this._price || alert <= 0;
  }

  /** What is no number stays out of the field. */
  type(text: string) {
    this.fault = "";
    this._turned = null;
    const number = typed[this.side].exec(text)?.[0] ?? "";
    const sign = this.side === "gain" ? "+" : "-";
    this.text = this.isPercent && number !== "" && !number.startsWith(sign) ? sign + number : number;
  }
  clear() {
    this.type("");
  }

  /** Changes between dollars and percent; the price stays. */
  turn() {
    const { alert } = this;
    this.isPercent = !this.isPercent;
    this.fault = "";
    this._turned = alert;
    if (alert !== null) this.text = this.isPercent ? this._percentOf(alert) : withoutZeros(alert);
  }

  /** False: the field says what is wrong. */
  check(): boolean {
    const { alert, isDoubtful } = this;
    if (alert === null || !isDoubtful) return true;
    if (this.side === "gain") this.fault = `Must be above ${priceText(this._price)}!`;
    else this.fault = alert <= 0 ? "Must be above $0!" : `Must be below ${priceText(this._price)}!`;
    return false;
  }
}
