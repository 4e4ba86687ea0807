const maxTapGapMs = 450;
const singleTapDelayMs = 300;

/** Counts taps in quick succession, and reports 1, 2 or 3 once the series is over. */
export class MultiTapDetector {
  private _lastTapAt = 0;
  private _tapCount = 0;
  private _timer: ReturnType<typeof setTimeout> | undefined;
  private _reportPendingTaps: (() => void) | undefined;

  /**
   * Registers a tap. `at` is when the finger tapped, by `performance.now()`: a busy device may deliver the event much
   * later.
   */
  onTap(callback: (tapCount: number) => void, at = performance.now()) {
    clearTimeout(this._timer);
    const reportTaps = () => {
      const tapCount = this._tapCount;
      this._tapCount = 0;
      this._reportPendingTaps = undefined;
      callback(tapCount);
    };
    if (this._tapCount > 0 && at - this._lastTapAt >= maxTapGapMs) reportTaps();
    this._tapCount++;
    this._lastTapAt = at;
    this._reportPendingTaps = reportTaps;
    if (this._tapCount >= 3) reportTaps();
    else this._timer = setTimeout(reportTaps, this._tapCount === 1 ? singleTapDelayMs : maxTapGapMs);
  }

  /** Reports the taps counted so far without waiting for more. */
  reportNow() {
    clearTimeout(this._timer);
    this._reportPendingTaps?.();
  }

  cancelReport() {
    clearTimeout(this._timer);
  }
}
