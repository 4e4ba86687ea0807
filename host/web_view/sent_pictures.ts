/** A picture may lack changes that were made within this time before it. */
const maxLagMs = 60;
/** On an idle machine, every visible change gets a picture within this time. */
const nextPictureMs = 100;
/** The same on a busy machine. */
const maxDrawMs = 400;
/** Nobody reacts sooner to a new picture. */
const minReactionMs = 140;
/** Enough for the slowest connection. */
const maxPictures = 600;

interface SentPicture {
  number: number;
  /** When it was made, in epoch milliseconds. */
  madeAt: number;
  /** Until when the page looked like this. Undefined: it still does. */
  until?: number;
  /** When the app reported it as drawn. */
  drawnAt?: number;
}

/** Remembers which state of the web page the last pictures showed, and when the user saw them. */
export class SentPictures {
  private _pictures: SentPicture[] = [];
  /** Number of the first picture that shows the present document. */
  private _firstOfDocument = 0;

  add(number: number, madeAt: number) {
    this.endNewest(madeAt);
    this._pictures = [...this._pictures.slice(1 - maxPictures), { number, madeAt }];
  }

  /** Marks the newest picture as the first of a new document. */
  startDocument() {
    this._firstOfDocument = this._pictures.at(-1)?.number ?? 0;
  }

  /** Call this when the page still looks like the newest picture. */
  renewNewest(madeAt: number) {
    const newest = this._pictures.at(-1);
    if (newest) Object.assign(newest, { madeAt, until: undefined });
  }

  /** Call this when the page may have changed since the newest picture. `at`: until when the picture was right. */
  endNewest(at: number) {
    const newest = this._pictures.at(-1);
    if (newest) newest.until ??= at;
  }

  markDrawn(number: number) {
    const picture = this._pictures.findLast((one) => one.number === number);
    if (picture) picture.drawnAt ??= Date.now();
  }

  /**
   * Returns when the web page looked as the user saw it, if the picture with this number is on their screen. Both times are
   * epoch milliseconds. Undefined if the user can't have seen the present document yet.
   */
  getSeenTimeSpan(number: number): { from: number; to: number } | undefined {
    const now = Date.now();
    const picture = this._pictures.findLast(
      (one) => one.number <= number && one.drawnAt !== undefined && one.drawnAt <= now - minReactionMs,
    );
    if (!picture || picture.number < this._firstOfDocument) return undefined;
    const { madeAt, until = now } = picture;
    // Another picture right after this one may show changes that this one lacks.
    const from = until - madeAt < nextPictureMs ? madeAt - maxLagMs : Math.max(madeAt, until - maxDrawMs);
    return { from, to: Math.max(from, madeAt) };
  }
}
