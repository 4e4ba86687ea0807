import { makeAutoObservable } from "mobx";

/** From the longest time-out to the shortest; each is named like the alert level that it raises. */
export const bandNames = ["green2", "orange1", "orange2", "red1", "red2"] as const;
export type BandName = (typeof bandNames)[number];

/** A part of the chain's time-out, in seconds: above `min`, up to `max`. */
export interface Band {
  enabled: boolean;
  min: number;
  max: number;
}

export const longestTimeOut = 270;
const narrowest = 20;

const standard = (): Band[] => [150, 120, 90, 60, 30].map((max) => ({ enabled: true, min: max - 30, max }));

const isOn = ({ enabled }: Band) => enabled;
/** Stays wide enough without the part that a new neighbour needs. */
const canGive = ({ enabled, min, max }: Band) => enabled && max - min >= 2 * narrowest;

/**
 * The chain watcher's five alert bands. While the player drags an edge or switches a band, those that are on stay stacked
 * from 0 upwards, without gaps and never too narrow to notice.
 */
export class AlertBands {
  private _all = standard();

  constructor() {
    makeAutoObservable(this);
  }

  of(name: BandName): Band {
    return this._all[bandNames.indexOf(name)]!;
  }

  /** The band that so many seconds lie in. */
  at(seconds: number): BandName | undefined {
    return bandNames.findLast((name) => {
      const { enabled, min, max } = this.of(name);
      return enabled && min < seconds && seconds <= max;
    });
  }

  set(name: BandName, band: Band) {
    Object.assign(this.of(name), band);
  }

  reset() {
    this._all = standard();
  }

  /** Switches a band on. A neighbour that is wide enough makes room for it, else those above move up. */
  activate(name: BandName) {
    const { band, below, above } = this._around(name);
    const giver = below.findIndex(canGive);
    if (giver >= 0) {
      below[giver]!.max -= narrowest;
      for (const between of below.slice(0, giver).filter(isOn)) move(between, -narrowest);
      const min = below.find(isOn)!.max;
      Object.assign(band, { enabled: true, min, max: min + narrowest });
      return;
    }
    const farGiver = above.findIndex(canGive);
    if (farGiver >= 0) above[farGiver]!.min += narrowest;
    for (const between of above.slice(0, farGiver < 0 ? undefined : farGiver).filter(isOn)) move(between, narrowest);
    const min = below.find(isOn)?.max ?? 0;
    const alone = min === 0 ? standard()[bandNames.indexOf(name)]!.max : Math.min(min + 60, longestTimeOut);
    Object.assign(band, { enabled: true, min, max: above.find(isOn)?.min ?? alone });
  }

  /** Switches a band off. The next one below takes over its part, or the next one above when there is none below. */
  deactivate(name: BandName) {
    const { band, below, above } = this._around(name);
    band.enabled = false;
    const upper = above.find(isOn);
    const lower = below.find(isOn);
    if (!upper) return;
    if (lower) this.setRange(this._nameOf(lower), lower.min, upper.min);
    else upper.min = 0;
  }

  /** The player drags an edge; the neighbours follow as far as they can. */
  setRange(name: BandName, min: number, max: number, pulls = true) {
    const { band, below, above } = this._around(name);
    if (min !== band.min && min > band.max - narrowest) band.min = band.max - narrowest;
    else if (max !== band.max && max < band.min + narrowest) band.max = band.min + narrowest;
    else Object.assign(band, { min, max });

    const upper = above.find(isOn);
    const lower = below.find(isOn);
    if (pulls && upper) this.setRange(this._nameOf(upper), band.max, upper.max, false);
    if (pulls && lower) this.setRange(this._nameOf(lower), lower.min, band.min, false);
    band.min = lower ? Math.max(band.min, lower.min + narrowest) : 0;
    band.max = Math.min(band.max, upper ? upper.max - narrowest : longestTimeOut);
  }

  /** The nearest first. */
  private _around(name: BandName) {
    const place = bandNames.indexOf(name);
    return { band: this.of(name), below: this._all.slice(place + 1), above: this._all.slice(0, place).reverse() };
  }

  private _nameOf(band: Band): BandName {
    return bandNames[this._all.indexOf(band)]!;
  }
}

function move(band: Band, seconds: number) {
  band.min += seconds;
  band.max += seconds;
}
