/** Maximum age of what a picture shows: the page may have changed in this time before the picture was made. */
const maxAgeOfShownPageMs = 60;
/** Maximum time until a change of the page appears in a picture, on an idle machine. */
const maxChangeToPictureDelayMs = 100;
/** Maximum time until a change of the page appears in a picture, on a busy machine. */
const maxChangeToPictureDelayUnderLoadMs = 400;
/** Maximum time that a picture takes from the engine to the host while the machine has enough processor time. */
const maxUsualDeliveryMs = 50;
/** Number of pictures whose delivery tells how much slower the engine is than usual. */
const measuredDeliveryCount = 5;
/**
 * Users can't react to a picture sooner than `minUserReactionMs` after it appeared, and have surely seen it after
 * `maxMsUntilUserSeesPicture`. In between, a press may be meant for this picture or for the one before.
 */
const minUserReactionMs = 110;
const maxMsUntilUserSeesPicture = 150;
/** Maximum number of remembered pictures. Enough for the slowest connection. */
const maxRememberedPictures = 600;

/** In epoch milliseconds. */
export interface TimeSpan {
  from: number;
  to: number;
}

interface SentPicture {
  number: number;
  /** When this picture was made, in epoch milliseconds. */
  madeAt: number;
  /** When the last picture that looked the same was made, in epoch milliseconds. */
  lastIdenticalMadeAt: number;
  /**
   * When the page stopped looking like this picture, in epoch milliseconds. Undefined: the page still looks like this.
   */
  outdatedSince?: number;
  /** When the picture appeared on the user's screen, in milliseconds of the client's clock. */
  drawnAt?: number;
}

/** Remembers when the web page looked like each of the last pictures, and when the user saw them. */
export class SentPictureHistory {
  private _rememberedPictures: SentPicture[] = [];
  /** Number of the first picture that shows the current document. */
  private _firstPictureNumberOfDocument = 0;
  /** How long the last pictures took from the engine to the host, in milliseconds. */
  private _lastDeliveryTimesMs: number[] = [];

  /** Remembers a picture that has just arrived from the engine. */
  rememberPicture(number: number, madeAt: number) {
    this._measureDelivery(madeAt);
    this.markNewestAsOutdated(madeAt);
    this._rememberedPictures = [
      ...this._rememberedPictures.slice(1 - maxRememberedPictures),
      { number, madeAt, lastIdenticalMadeAt: madeAt },
    ];
  }

  /** Marks the newest picture as the first of a new document. */
  markNewestAsFirstOfDocument() {
    this._firstPictureNumberOfDocument = this._rememberedPictures.at(-1)?.number ?? 0;
  }

  /**
   * Records that the page still looks like the newest picture. `madeAt`: when the engine made a further identical one.
   */
  markNewestAsStillMatchingPage(madeAt: number) {
    this._measureDelivery(madeAt);
    const newest = this._rememberedPictures.at(-1);
    if (newest) Object.assign(newest, { lastIdenticalMadeAt: madeAt, outdatedSince: undefined });
  }

  private _measureDelivery(madeAt: number) {
    this._lastDeliveryTimesMs = [...this._lastDeliveryTimesMs.slice(1 - measuredDeliveryCount), Date.now() - madeAt];
  }

  /** Records that the page may have changed since the newest picture. `at`: until when the picture was up to date. */
  markNewestAsOutdated(at: number) {
    const newest = this._rememberedPictures.at(-1);
    if (newest) newest.outdatedSince ??= at;
  }

  /** `drawnAt`: in milliseconds of the client's clock. */
  recordWhenDrawn(number: number, drawnAt = Date.now()) {
    const picture = this._rememberedPictures.findLast((one) => one.number === number);
    if (picture) picture.drawnAt ??= drawnAt;
  }

  /**
   * Returns the time span in which the web page looked like each picture to which the user may be reacting. `number`: the
   * picture that is on the user's screen. `pressedAt`: when they pressed, in milliseconds of the client's clock.
   * Empty: the user can't have seen the current document yet.
   */
  getTimeSpansOfSeenPictures(number: number, pressedAt = Date.now()): TimeSpan[] {
    const findLastDrawnBefore = (time: number) =>
      this._rememberedPictures.findLast(
        (one) => one.number <= number && one.drawnAt !== undefined && one.drawnAt <= time,
      );
    const oldest = findLastDrawnBefore(pressedAt - maxMsUntilUserSeesPicture);
    const newest = findLastDrawnBefore(pressedAt - minUserReactionMs);
    if (!oldest || !newest || oldest.number < this._firstPictureNumberOfDocument) return [];
    const averageDeliveryMs =
      this._lastDeliveryTimesMs.reduce((sum, ms) => sum + ms, 0) / this._lastDeliveryTimesMs.length;
    const engineLagMs = Math.max(0, averageDeliveryMs - maxUsualDeliveryMs);
    return this._rememberedPictures
      .filter((one) => one.drawnAt !== undefined && one.number >= oldest.number && one.number <= newest.number)
      .map((picture) => getTimeSpanMatchingPage(picture, engineLagMs));
  }
}

/**
 * Returns the time span in which the web page looked like this picture, in epoch milliseconds. `engineLagMs`: how much
 * later than usual pictures currently arrive. The next one may then be on its way although the page changed long ago.
 */
function getTimeSpanMatchingPage(
  { madeAt, lastIdenticalMadeAt, outdatedSince }: SentPicture,
  engineLagMs: number,
): TimeSpan {
  // Whether further identical pictures show that the page had kept its look for some time.
  const isConfirmed = lastIdenticalMadeAt - madeAt >= maxChangeToPictureDelayMs;
  const lagMs = isConfirmed ? engineLagMs : 0;
  const outdatedAt = outdatedSince ?? Date.now() - lagMs;
  // If the next picture followed at once, the page may already have changed when this one was made.
  const isReplacedAtOnce = outdatedAt - lastIdenticalMadeAt < maxChangeToPictureDelayMs + lagMs;
  if (isReplacedAtOnce && !isConfirmed)
    return { from: lastIdenticalMadeAt - maxAgeOfShownPageMs, to: lastIdenticalMadeAt };
  const at = isReplacedAtOnce
    ? Math.max(madeAt, lastIdenticalMadeAt - maxAgeOfShownPageMs - lagMs)
    : Math.max(lastIdenticalMadeAt, outdatedAt - maxChangeToPictureDelayUnderLoadMs - engineLagMs);
  return { from: at, to: at };
}
