import type { WebSocket } from "ws";

/** Minimum interval between pictures while the user neither touches nor scrolls the page. */
const minPictureIntervalWithoutInputMs = 1000 / 12;
/** Time after user input or scrolling in which pictures come at full speed. */
const fullFrameRateDurationMs = 500;
/** Time that a phone's scroll bar takes to fade out after a swipe. */
const scrollBarFadeMs = 900;
const roundTripMeasurementIntervalMs = 5000;

interface FramePacerOptions {
  /** Tells the engine that it may make another picture. Resolves when the engine has received that. */
  acknowledgeToEngine(frameNumber: number): Promise<unknown>;
  /** Called when the engine stops making pictures until one is acknowledged. */
  onEngineBlocked(): void;
  /** Called when the engine has nothing left to send although the page may have changed since its last picture. */
  onChangePossiblyMissed(): void;
}

/**
 * Decides when the engine may make the next picture: at once after user input, otherwise at intervals, and never more
 * than the client can draw, as a slow connection would then show ever older ones.
 *
 * The engine makes no picture while two are unacknowledged, and never sends the changes that it has skipped meanwhile.
 */
export class FramePacer {
  private readonly _options: FramePacerOptions;
  /** The engine's numbers of the pictures that we haven't acknowledged. */
  private _unacknowledgedFrameNumbers: number[] = [];
  private _lastSentPictureNumber = 0;
  private _lastDrawnPictureNumber = 0;
  private _lastAcknowledgedAt = 0;
  /** When the user last touched or scrolled the page, in milliseconds of `performance.now()`. */
  private _lastUseAt = 0;
  /** Until when only the scroll bar is likely to change, in milliseconds of `performance.now()`. */
  private _scrollBarFadesUntil = 0;
  /** Since when the engine has been free to make another picture, in epoch milliseconds. Infinity while it isn't. */
  private _engineReadyForFrameSince = 0;
  /** Whether the page may have changed since the newest picture without a further picture from the engine. */
  private _mayHaveMissedChange = false;
  private _acknowledgementTimer: NodeJS.Timeout | undefined;
  private _roundTripMs = 0;
  private readonly _roundTripTimer: NodeJS.Timeout;

  constructor(socket: WebSocket, options: FramePacerOptions) {
    this._options = options;
    const measureRoundTrip = () => {
      const sentAt = performance.now();
      socket.once("pong", () => {
        this._roundTripMs = performance.now() - sentAt;
      });
      socket.ping();
    };
    measureRoundTrip();
    this._roundTripTimer = setInterval(measureRoundTrip, roundTripMeasurementIntervalMs);
  }

  end() {
    this.onScreencastEnd();
    clearInterval(this._roundTripTimer);
  }

  /** Forgets the pictures of the last screencast. The engine expects no acknowledgements for them. */
  onScreencastEnd() {
    clearTimeout(this._acknowledgementTimer);
    this._unacknowledgedFrameNumbers = [];
    this._lastDrawnPictureNumber = this._lastSentPictureNumber;
  }

  get hasUnacknowledgedFrames(): boolean {
    return this._unacknowledgedFrameNumbers.length > 0;
  }

  /** Records a picture that the engine has made, and acknowledges it when the next one is due. */
  addFrame(frameNumber: number, pictureNumber: number, madeAtEpochMs: number) {
    this._mayHaveMissedChange = this.hasUnacknowledgedFrames || madeAtEpochMs < this._engineReadyForFrameSince;
    this._unacknowledgedFrameNumbers.push(frameNumber);
    this._lastSentPictureNumber = pictureNumber;
    if (this._unacknowledgedFrameNumbers.length > 1) this._options.onEngineBlocked();
    this.acknowledgeDueFrames();
  }

  /** Acknowledges a picture that isn't sent to the client. */
  skipFrame(frameNumber: number) {
    this._acknowledge(frameNumber);
    // The engine may have skipped a change while this picture and a newer one were unacknowledged.
    this._mayHaveMissedChange = true;
  }

  onPictureDrawn(pictureNumber: number) {
    this._lastDrawnPictureNumber = Math.max(this._lastDrawnPictureNumber, pictureNumber);
    this.acknowledgeDueFrames();
  }

  /** Records that the user touches the page or that the page scrolls. Pictures come faster for a moment. */
  recordPageUse() {
    this._lastUseAt = performance.now();
    this._scrollBarFadesUntil = 0;
  }

  /** Holds further pictures back until the scroll bar has faded out, or until the user touches the page again. */
  waitForScrollBarToFade() {
    this._scrollBarFadesUntil = performance.now() + scrollBarFadeMs;
  }

  acknowledgeDueFrames() {
    clearTimeout(this._acknowledgementTimer);
    const now = performance.now();
    const maxPicturesInTransit = 2 + Math.min(6, Math.floor(this._roundTripMs / 16));
    const isAtFullFrameRate = now - this._lastUseAt < fullFrameRateDurationMs;
    while (
      this._unacknowledgedFrameNumbers.length > 0 &&
      this._lastSentPictureNumber - this._lastDrawnPictureNumber < maxPicturesInTransit
    ) {
      const nextPictureAt = isAtFullFrameRate ? now : this._lastAcknowledgedAt + minPictureIntervalWithoutInputMs;
      const waitMs = Math.max(nextPictureAt, this._scrollBarFadesUntil) - now;
      if (waitMs > 0) {
        this._acknowledgementTimer = setTimeout(() => this.acknowledgeDueFrames(), waitMs);
        return;
      }
      this._lastAcknowledgedAt = now;
      this._acknowledge(this._unacknowledgedFrameNumbers.shift()!);
      if (this._mayHaveMissedChange && this._unacknowledgedFrameNumbers.length === 0)
        this._options.onChangePossiblyMissed();
    }
  }

  private _acknowledge(frameNumber: number) {
    this._engineReadyForFrameSince = Number.POSITIVE_INFINITY;
    const onAcknowledged = () => {
      this._engineReadyForFrameSince = Date.now();
    };
    this._options.acknowledgeToEngine(frameNumber).then(onAcknowledged, onAcknowledged);
  }
}
