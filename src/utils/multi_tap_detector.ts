const seriesMs = 450;
const singleMs = 300;

/** Counts taps that follow each other fast, and tells 1, 2 or 3 when no more come. */
export class MultiTapDetector {
  private _last = Number.NEGATIVE_INFINITY;
  private _taps = 0;
  private _timer: ReturnType<typeof setTimeout> | undefined;

  onTap(callback: (taps: number) => void) {
    const now = performance.now();
    clearTimeout(this._timer);
    this._taps = now - this._last < seriesMs ? this._taps + 1 : 1;
    this._last = now;
    const report = () => {
      const taps = this._taps;
      this._taps = 0;
      this._last = Number.NEGATIVE_INFINITY;
      callback(taps);
    };
    if (this._taps >= 3) report();
    else this._timer = setTimeout(report, this._taps === 1 ? singleMs : seriesMs);
  }

  stop() {
    clearTimeout(this._timer);
  }
}
