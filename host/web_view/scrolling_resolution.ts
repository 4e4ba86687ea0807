const minPixelRatio = 0.75;
/** Pictures per second above which they get sharper, and below which they get smaller. */
const highFrameRate = 54;
const lowFrameRate = 40;

/** Chooses how detailed pictures are while the page scrolls: as much as the machine and the connection can transfer. */
export class ScrollingResolution {
  /** Picture pixels per CSS pixel. */
  pixelRatio = 1;
  private _frameTimes: number[] = [];

  onScrollStart() {
    this._frameTimes = [];
  }

  /** Called for each picture of a scrolling page. Changes `pixelRatio` at most once a second. */
  adaptToFrameRate(maxPixelRatio: number) {
    const now = performance.now();
    this._frameTimes.push(now);
    const seconds = (now - this._frameTimes[0]!) / 1000;
    if (seconds < 1) return;
    const frameRate = this._frameTimes.length / seconds;
    this._frameTimes = [];
    if (frameRate > highFrameRate) this.pixelRatio = Math.min(this.pixelRatio * 1.2, maxPixelRatio);
    else if (frameRate < lowFrameRate) this.pixelRatio = Math.max(this.pixelRatio / 1.2, minPixelRatio);
  }
}
