const gap = 8;
const edge = 8;

/** The line below the cards that stand apart has a place like a card. */
export const lineId = "line";

export interface CardPlace {
  top: number;
  left: number;
}

interface Sizes {
  /** Of the list. */
  width: number;
  /** Of a card. */
  leastWidth: number;
  heightOf(id: string): number;
}

/**
 * Where cards stand: as many lanes beside each other as there is room for, filled in order across. In its lane each comes
 * right below the one before, so that one that opens moves no other lane. The first `apart` ones stand by themselves,
 * above a line; null: there is no line.
 */
export class CardPlaces {
  readonly ids: readonly string[];
  readonly width: number;
  readonly total: number;
  /** Where the line is. */
  readonly line: number | null;
  private readonly _lanes: number;
  private readonly _apart: number;
  private readonly _tops: number[] = [];
  private readonly _ends: number[] = [];
  private _indexes: ReadonlyMap<string, number> | undefined;

  constructor(ids: readonly string[], sizes: Sizes, apart: number | null = null) {
    this.ids = ids;
    this._apart = apart ?? 0;
    const room = sizes.width - 2 * edge + gap;
    this._lanes = Math.max(1, Math.floor(room / (sizes.leastWidth + gap)));
    this.width = room / this._lanes - gap;
    const below = this._place(0, this._apart, 0, sizes);
    this.line = apart === null ? null : below;
    const others = apart === null ? 0 : below + sizes.heightOf(lineId) + gap;
    this.total = this._place(this._apart, ids.length, others, sizes);
  }

  /** Returns where the longest lane ends. */
  private _place(first: number, end: number, from: number, { heightOf }: Sizes): number {
    const ends = new Array<number>(this._lanes).fill(from);
    for (let index = first; index < end; index++) {
      const lane = (index - first) % this._lanes;
      const top = ends[lane]!;
      this._tops.push(top);
      ends[lane] = top + heightOf(this.ids[index]!) + gap;
      this._ends.push(ends[lane]);
    }
    return Math.max(...ends);
  }

  at(index: number): CardPlace {
    return { top: this._tops[index]!, left: edge + this._laneOf(index) * (this.width + gap) };
  }
  private _laneOf(index: number) {
    return (index < this._apart ? index : index - this._apart) % this._lanes;
  }

  /** Undefined: it isn't in the list. */
  of(id: string): CardPlace | undefined {
    if (id === lineId) return this.line === null ? undefined : { top: this.line, left: 0 };
    this._indexes ??= new Map(this.ids.map((one, index) => [one, index]));
    const index = this._indexes.get(id);
    return index === undefined ? undefined : this.at(index);
  }

  /** Those of which something stands between these heights. */
  between(from: number, to: number): number[] {
    const found: number[] = [];
    // One in each lane: all that follow stand further below.
    let below = 0;
    for (let index = 0; index < this._tops.length && below < this._lanes; index++) {
      below = this._tops[index]! < to ? 0 : below + 1;
      if (below === 0 && this._ends[index]! > from) found.push(index);
    }
    return found;
  }

  /** The card of each lane at this height, or the last one above it. */
  crossing(height: number): string[] {
    const found = new Map<number, string>();
    for (let index = 0; index < this._tops.length; index++) {
      if (this._tops[index]! <= height) found.set(this._laneOf(index), this.ids[index]!);
    }
    return [...found.values()];
  }
}

/** The value that occurs most, and how often. */
export function mostCommon(values: Iterable<number>): [value: number, count: number] {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
}

/**
 * By how much the list goes on under the screen, which shows so much of it from `view` on, so that what the player looks
 * at stays there.
 */
export function shiftOf(former: CardPlaces, now: CardPlaces, view: number, height: number): number {
  // Who looks at the beginning wants to see who is first.
  if (view <= 0) return 0;
  const shifts = (ids: readonly string[]) =>
    ids.flatMap((id) => {
      const place = now.of(id);
      return place ? place.top - former.of(id)!.top : [];
    });
  const most = (ids: readonly string[]) => {
    const all = shifts(ids);
    const [shift, count] = mostCommon(all);
    // They went different ways.
    return count * 2 > all.length ? shift : 0;
  };
  // One that opens stays, and so does what stands above it.
  if (former.ids === now.ids) return most(former.crossing(view));
  const isSeen = (top: number) => top >= view && top < view + height;
  if (former.line !== null && isSeen(former.line)) return most([lineId]);
  const seen = former.between(view, view + height).filter((index) => isSeen(former.at(index).top));
  return most(seen.map((index) => former.ids[index]!));
}
