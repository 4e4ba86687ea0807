const gap = 8;
const edge = 8;

export interface CardPlace {
  top: number;
  left: number;
}

/** Some of the first stand by themselves, above something as high as this. */
export interface Apart {
  count: number;
  height: number;
}

/**
 * Where cards stand: as many lanes beside each other as there is room for, filled in order across. In its lane each comes
 * right below the one before, so that one that opens moves no other lane.
 */
export class CardPlaces {
  readonly width: number;
  readonly total: number;
  /** What the first ones stand above. */
  readonly divider: number;
  private readonly _places: CardPlace[] = [];
  private readonly _heights: readonly number[];

  constructor(heights: readonly number[], size: { width: number; leastWidth: number }, apart?: Apart) {
    this._heights = heights;
    const room = size.width - 2 * edge + gap;
    const lanes = Math.max(1, Math.floor(room / (size.leastWidth + gap)));
    this.width = room / lanes - gap;
    const first = apart?.count ?? 0;
    this.divider = this._place(heights.slice(0, first), lanes, 0);
    const others = apart ? this.divider + apart.height + gap : 0;
    this.total = this._place(heights.slice(first), lanes, others);
  }

  of(index: number): CardPlace {
    return this._places[index]!;
  }

  /** Whether some of it stands between these heights. */
  isBetween(index: number, from: number, to: number): boolean {
    const { top } = this.of(index);
    return top < to && top + this._heights[index]! > from;
  }

  /** Returns where the longest lane ends. */
  private _place(heights: readonly number[], lanes: number, from: number): number {
    const ends = new Array<number>(lanes).fill(from);
    for (const [index, height] of heights.entries()) {
      const lane = index % lanes;
      this._places.push({ top: ends[lane]!, left: edge + lane * (this.width + gap) });
      ends[lane]! += height + gap;
    }
    return Math.max(...ends);
  }
}

/** The value that occurs most, and how often. */
export function mostCommon(values: Iterable<number>): [value: number, count: number] {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].reduce((most, one) => (one[1] > most[1] ? one : most), [0, 0]);
}

/** By how much most of them have moved; 0: they went different ways. */
export function commonShift(shifts: readonly number[]): number {
  const [shift, count] = mostCommon(shifts);
  return count * 2 > shifts.length ? shift : 0;
}
