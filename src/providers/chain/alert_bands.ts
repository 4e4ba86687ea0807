import { makeAutoObservable } from "mobx";

/** The alert bands, from the most to the least time left. Each has the name of the alert level that it raises. */
export const bandNames = ["green2", "orange1", "orange2", "red1", "red2"] as const;
export type BandName = (typeof bandNames)[number];

/** A range of the seconds that the chain has left: more than `min`, at most `max`. */
export interface Band {
  enabled: boolean;
  min: number;
  max: number;
}

export const maxSecondsLeft = 270;
const minBandSeconds = 20;

const createDefaultBands = (): Band[] => [150, 120, 90, 60, 30].map((max) => ({ enabled: true, min: max - 30, max }));

const isOn = ({ enabled }: Band) => enabled;
/** Whether the band is wide enough to give its minimum width to a neighbour. */
const canShrink = ({ enabled, min, max }: Band) => enabled && max - min >= 2 * minBandSeconds;

/**
 * The chain watcher's five alert bands. While the player drags or switches them, the enabled bands start at 0, have no
 * gaps and keep a minimum width.
 */
export class AlertBands {
  private _bands = createDefaultBands();

  constructor() {
    makeAutoObservable(this);
  }

  get(name: BandName): Band {
    return this._bands[bandNames.indexOf(name)]!;
  }

  /** Returns the enabled band that contains this number of seconds. */
  findBandAt(seconds: number): BandName | undefined {
    return bandNames.findLast((name) => {
      const { enabled, min, max } = this.get(name);
      return enabled && min < seconds && seconds <= max;
    });
  }

  set(name: BandName, band: Band) {
    Object.assign(this.get(name), band);
  }

  reset() {
    this._bands = createDefaultBands();
  }

  /** Enables a band. A neighbour that is wide enough makes room for it; otherwise the bands above move up. */
  activate(name: BandName) {
    const { band, below, above } = this._getNeighbours(name);
    const shrinkableIndexBelow = below.findIndex(canShrink);
    if (shrinkableIndexBelow >= 0) {
      below[shrinkableIndexBelow]!.max -= minBandSeconds;
      for (const between of below.slice(0, shrinkableIndexBelow).filter(isOn)) shiftBand(between, -minBandSeconds);
      const min = below.find(isOn)!.max;
      Object.assign(band, { enabled: true, min, max: min + minBandSeconds });
      return;
    }
    const shrinkableIndexAbove = above.findIndex(canShrink);
    if (shrinkableIndexAbove >= 0) above[shrinkableIndexAbove]!.min += minBandSeconds;
    for (const between of above.slice(0, shrinkableIndexAbove < 0 ? undefined : shrinkableIndexAbove).filter(isOn))
      shiftBand(between, minBandSeconds);
    const min = below.find(isOn)?.max ?? 0;
    const defaultMax =
      min === 0 ? createDefaultBands()[bandNames.indexOf(name)]!.max : Math.min(min + 60, maxSecondsLeft);
    Object.assign(band, { enabled: true, min, max: above.find(isOn)?.min ?? defaultMax });
  }

  /**
   * Disables a band. The next enabled band below takes over its range, or the next one above if there is none below.
   */
  deactivate(name: BandName) {
    const { band, below, above } = this._getNeighbours(name);
    band.enabled = false;
    const upper = above.find(isOn);
    const lower = below.find(isOn);
    if (!upper) return;
    if (lower) this.setRange(this._getName(lower), lower.min, upper.min);
    else upper.min = 0;
  }

  /**
   * Changes a band's range while the player drags one of its edges. The neighbours follow as far as their minimum width
   * allows.
   */
  setRange(name: BandName, min: number, max: number, movesNeighbours = true) {
    const { band, below, above } = this._getNeighbours(name);
    if (min !== band.min && min > band.max - minBandSeconds) band.min = band.max - minBandSeconds;
    else if (max !== band.max && max < band.min + minBandSeconds) band.max = band.min + minBandSeconds;
    else Object.assign(band, { min, max });

    const upper = above.find(isOn);
    const lower = below.find(isOn);
    if (movesNeighbours && upper) this.setRange(this._getName(upper), band.max, upper.max, false);
    if (movesNeighbours && lower) this.setRange(this._getName(lower), lower.min, band.min, false);
    band.min = lower ? Math.max(band.min, lower.min + minBandSeconds) : 0;
    band.max = Math.min(band.max, upper ? upper.max - minBandSeconds : maxSecondsLeft);
  }

  /** Returns the band with all bands below and above it, each list starting with the nearest. */
  private _getNeighbours(name: BandName) {
    const place = bandNames.indexOf(name);
    return { band: this.get(name), below: this._bands.slice(place + 1), above: this._bands.slice(0, place).reverse() };
  }

  private _getName(band: Band): BandName {
    return bandNames[this._bands.indexOf(band)]!;
  }
}

function shiftBand(band: Band, seconds: number) {
  band.min += seconds;
  band.max += seconds;
}
