const gap = 8;
const edge = 8;
/** In rem: large text needs wider cards. */
const leastWidth = 21.5;
const dividerHeight = 28;

export interface CardPlace {
  top: number;
  left: number;
}

/** Where cards of one size stand: as many beside each other as there is room for, the first `apart` ones by themselves. */
export class CardPlaces {
  readonly width: number;
  readonly total: number;
  /** Null: nobody stands apart, or all do. */
  readonly divider: number | null;
  private readonly _columns: number;
  private readonly _height: number;
  private readonly _apart: number;

  constructor(count: number, apart: number, size: { width: number; height: number; rem: number }) {
    const room = size.width - 2 * edge + gap;
    this._columns = Math.max(1, Math.floor(room / (leastWidth * size.rem + gap)));
    this.width = room / this._columns - gap;
    this._height = size.height + gap;
    this._apart = apart < count ? apart : 0;
    this.divider = this._apart > 0 ? this._rows(this._apart) * this._height : null;
    this.total = this._others + this._rows(count - this._apart) * this._height;
  }

  of(index: number): CardPlace {
    const isApart = index < this._apart;
    const place = isApart ? index : index - this._apart;
    return {
      top: (isApart ? 0 : this._others) + Math.floor(place / this._columns) * this._height,
      left: edge + (place % this._columns) * (this.width + gap),
    };
  }

  private get _others() {
    return this.divider === null ? 0 : this.divider + dividerHeight;
  }
  private _rows(count: number) {
    return Math.ceil(count / this._columns);
  }
}

/** By how much most of them have moved; 0: they went different ways. */
export function commonShift(shifts: readonly number[]): number {
  const counts = new Map<number, number>();
  for (const shift of shifts) counts.set(shift, (counts.get(shift) ?? 0) + 1);
  const [shift, count] = [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
  return count * 2 > shifts.length ? shift : 0;
}
