/** Maximum age of what a picture shows: the page may have changed in this time before the picture was made. */
const maxAgeOfShownPageMs = 60;
/** Maximum time until a change of the page appears in a picture, on an idle machine. */
const maxChangeToPictureDelayMs = 100;
/** Maximum time until a change of the page appears in a picture, on a busy machine. */
const maxChangeToPictureDelayUnderLoadMs = 400;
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
  /** When this picture, or the last one that looked the same, was made, in epoch milliseconds. */
  lastIdenticalMadeAt: number;
  /**
   * When the page stopped looking like this picture, in epoch milliseconds. Undefined: the page still looks like this.
   */
  outdatedSince?: number;
  /** When the app confirmed that the picture was on the screen, in epoch milliseconds. */
  drawnAt?: number;
}

/** Remembers when the web page looked like each of the last pictures, and when the user saw them. */
export class SentPictureHistory {
  private _rememberedPictures: SentPicture[] = [];
  /** Number of the first picture that shows the current document. */
  private _firstPictureNumberOfDocument = 0;

  rememberPicture(number: number, madeAt: number) {
    this.markNewestAsOutdated(madeAt);
    this._rememberedPictures = [
      ...this._rememberedPictures.slice(1 - maxRememberedPictures),
      { number, lastIdenticalMadeAt: madeAt },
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
    const newest = this._rememberedPictures.at(-1);
    if (newest) Object.assign(newest, { lastIdenticalMadeAt: madeAt, outdatedSince: undefined });
  }

  /** Records that the page may have changed since the newest picture. `at`: until when the picture was up to date. */
  markNewestAsOutdated(at: number) {
    const newest = this._rememberedPictures.at(-1);
    if (newest) newest.outdatedSince ??= at;
  }

  recordWhenDrawn(number: number) {
    const picture = this._rememberedPictures.findLast((one) => one.number === number);
    if (picture) picture.drawnAt ??= Date.now();
  }

  /**
   * Returns the time span in which the web page looked like each picture to which the user may be reacting. `number`: the
   * picture that is on the user's screen. Empty: the user can't have seen the current document yet.
   */
  getTimeSpansOfSeenPictures(number: number): TimeSpan[] {
    const now = Date.now();
    const findLastDrawnBefore = (time: number) =>
      this._rememberedPictures.findLast(
        (one) => one.number <= number && one.drawnAt !== undefined && one.drawnAt <= time,
      );
    const oldest = findLastDrawnBefore(now - maxMsUntilUserSeesPicture);
    const newest = findLastDrawnBefore(now - minUserReactionMs);
    if (!oldest || !newest || oldest.number < this._firstPictureNumberOfDocument) return [];
    return this._rememberedPictures
      .filter((one) => one.drawnAt !== undefined && one.number >= oldest.number && one.number <= newest.number)
      .map(getTimeSpanMatchingPage);
  }
}

/** Returns the time span in which the web page looked like this picture, in epoch milliseconds. */
function getTimeSpanMatchingPage({ lastIdenticalMadeAt, outdatedSince = Date.now() }: SentPicture): TimeSpan {
  // If the next picture followed at once, the page may already have changed when this picture was made. The span then
  // begins just before that.
  const from =
    outdatedSince - lastIdenticalMadeAt < maxChangeToPictureDelayMs
      ? lastIdenticalMadeAt - maxAgeOfShownPageMs
      : Math.max(lastIdenticalMadeAt, outdatedSince - maxChangeToPictureDelayUnderLoadMs);
  return { from, to: Math.max(from, lastIdenticalMadeAt) };
}
