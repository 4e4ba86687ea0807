const seriesMs = 450;
const singleMs = 300;

/** Counts taps that follow each other fast, and tells 1, 2 or 3 when no more come. */
export class MultiTapDetector {
  private _last = 0;
  private _taps = 0;
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _report: (() => void) | undefined;

  /** `at`: when the finger tapped, which a busy device may tell much later, and before a timer that is long due. */
  onTap(callback: (taps: number) => void, at = performance.now()) {
    clearTimeout(this._timer);
    const report = () => {
      const taps = this._taps;
      this._taps = 0;
      this._report = undefined;
      callback(taps);
    };
    if (this._taps > 0 && at - this._last >= seriesMs) report();
    this._taps++;
    this._last = at;
    this._report = report;
    if (this._taps >= 3) report();
    else this._timer = setTimeout(report, this._taps === 1 ? singleMs : seriesMs);
  }

  /** No more come: what has been tapped so far counts at once. */
  settle() {
    clearTimeout(this._timer);
    this._report?.();
  }

  stop() {
    clearTimeout(this._timer);
  }
}
