import { makeAutoObservable } from "mobx";

/** The alert bands, from the most to the least time left. Each has the name of the alert level that it raises. */
export const alertBandNames = ["green2", "orange1", "orange2", "red1", "red2"] as const;
export type AlertBandName = (typeof alertBandNames)[number];

/** A range of the seconds that the chain has left: more than `min`, at most `max`. */
export interface AlertBand {
  enabled: boolean;
  min: number;
  max: number;
}

/** Maximum upper end of the highest band, as seconds left. */
export const maxBandEndSeconds = 270;
const minBandWidthSeconds = 20;

const createDefaultBands = (): AlertBand[] =>
  [150, 120, 90, 60, 30].map((max) => ({ enabled: true, min: max - 30, max }));

const isBandEnabled = ({ enabled }: AlertBand) => enabled;
/** Whether the band could give `minBandWidthSeconds` to a neighbour and would still be that wide itself. */
const canBandMakeRoom = ({ enabled, min, max }: AlertBand) => enabled && max - min >= 2 * minBandWidthSeconds;

/**
 * The chain watcher's five alert bands. While the user drags or switches them, the enabled bands start at 0, have no
 * gaps and keep a minimum width.
 */
export class AlertBands {
  private _orderedBands = createDefaultBands();

  constructor() {
    makeAutoObservable(this);
  }

  getBand(name: AlertBandName): AlertBand {
    return this._orderedBands[alertBandNames.indexOf(name)]!;
  }

  /** Returns the enabled band that contains this number of seconds. */
  findEnabledBandNameAt(seconds: number): AlertBandName | undefined {
    return alertBandNames.findLast((name) => {
      const { enabled, min, max } = this.getBand(name);
      return enabled && min < seconds && seconds <= max;
    });
  }

  setBand(name: AlertBandName, band: AlertBand) {
    Object.assign(this.getBand(name), band);
  }

  resetBands() {
    this._orderedBands = createDefaultBands();
  }

  /** Enables a band. A neighbour that is wide enough makes room for it; otherwise the bands above move up. */
  enableBand(name: AlertBandName) {
    const { band, below, above } = this._getBandAndAllOthers(name);
    const shrinkableIndexBelow = below.findIndex(canBandMakeRoom);
    if (shrinkableIndexBelow >= 0) {
      below[shrinkableIndexBelow]!.max -= minBandWidthSeconds;
      for (const bandBetween of below.slice(0, shrinkableIndexBelow).filter(isBandEnabled))
        shiftWholeBand(bandBetween, -minBandWidthSeconds);
      const min = below.find(isBandEnabled)!.max;
      Object.assign(band, { enabled: true, min, max: min + minBandWidthSeconds });
      return;
    }
    const shrinkableIndexAbove = above.findIndex(canBandMakeRoom);
    if (shrinkableIndexAbove >= 0) above[shrinkableIndexAbove]!.min += minBandWidthSeconds;
    for (const bandBetween of above
      .slice(0, shrinkableIndexAbove < 0 ? undefined : shrinkableIndexAbove)
      .filter(isBandEnabled))
      shiftWholeBand(bandBetween, minBandWidthSeconds);
    const min = below.find(isBandEnabled)?.max ?? 0;
    const defaultMax =
      min === 0 ? createDefaultBands()[alertBandNames.indexOf(name)]!.max : Math.min(min + 60, maxBandEndSeconds);
    Object.assign(band, { enabled: true, min, max: above.find(isBandEnabled)?.min ?? defaultMax });
  }

  /**
   * Disables a band. The next enabled band below takes over its range, or the next one above if there is none below.
   */
  disableBand(name: AlertBandName) {
    const { band, below, above } = this._getBandAndAllOthers(name);
    band.enabled = false;
    const bandAbove = above.find(isBandEnabled);
    const bandBelow = below.find(isBandEnabled);
    if (!bandAbove) return;
    if (bandBelow) this.setBandRange(this._getNameOfBand(bandBelow), bandBelow.min, bandAbove.min);
    else bandAbove.min = 0;
  }

  /**
   * Changes a band's range while the user drags one of its edges. The neighbours follow as far as their minimum width
   * allows.
   */
  setBandRange(name: AlertBandName, min: number, max: number, movesNeighbours = true) {
    const { band, below, above } = this._getBandAndAllOthers(name);
    if (min !== band.min && min > band.max - minBandWidthSeconds) band.min = band.max - minBandWidthSeconds;
    else if (max !== band.max && max < band.min + minBandWidthSeconds) band.max = band.min + minBandWidthSeconds;
    else Object.assign(band, { min, max });

    const bandAbove = above.find(isBandEnabled);
    const bandBelow = below.find(isBandEnabled);
    if (movesNeighbours && bandAbove) this.setBandRange(this._getNameOfBand(bandAbove), band.max, bandAbove.max, false);
    if (movesNeighbours && bandBelow) this.setBandRange(this._getNameOfBand(bandBelow), bandBelow.min, band.min, false);
    band.min = bandBelow ? Math.max(band.min, bandBelow.min + minBandWidthSeconds) : 0;
    band.max = Math.min(band.max, bandAbove ? bandAbove.max - minBandWidthSeconds : maxBandEndSeconds);
  }

  /**
   * Returns a band, and the lists of all bands below it (less time left) and above it. Each list starts with the
   * nearest band, and includes disabled ones.
   */
  private _getBandAndAllOthers(name: AlertBandName) {
    const bandIndex = alertBandNames.indexOf(name);
    return {
      band: this.getBand(name),
      below: this._orderedBands.slice(bandIndex + 1),
      above: this._orderedBands.slice(0, bandIndex).reverse(),
    };
  }

  private _getNameOfBand(band: AlertBand): AlertBandName {
    return alertBandNames[this._orderedBands.indexOf(band)]!;
  }
}

function shiftWholeBand(band: AlertBand, seconds: number) {
  band.min += seconds;
  band.max += seconds;
}
