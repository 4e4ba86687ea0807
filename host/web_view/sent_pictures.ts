/** A picture lacks changes that were made less than this before it. */
const maxLagMs = 60;
/** Every change gets a picture within this time, if the engine isn't held back by others. */
const nextPictureMs = 100;
/** The same on a busy machine. */
const maxDrawMs = 400;
/** Nobody acts on what they have seen for less. */
const reactionMs = 140;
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

/** Remembers which state of the page the player's last pictures showed, and when the player saw them. */
export class SentPictures {
  private _pictures: SentPicture[] = [];
  /** Number of the first picture that shows the present document. */
  private _firstNumber = 0;

  add(number: number, madeAt: number) {
    this.endNewest(madeAt);
    this._pictures = [...this._pictures.slice(1 - maxPictures), { number, madeAt }];
  }

  /** The newest picture is the first of another document. */
  startDocument() {
    this._firstNumber = this._pictures.at(-1)?.number ?? 0;
  }

  /** The page still looks like the newest picture. */
  renewNewest(madeAt: number) {
    const newest = this._pictures.at(-1);
    if (newest) Object.assign(newest, { madeAt, until: undefined });
  }

  /** The page may have changed since this time, and no picture shows it yet. */
  endNewest(at: number) {
    const newest = this._pictures.at(-1);
    if (newest) newest.until ??= at;
  }

  markDrawn(number: number) {
    const picture = this._pictures.findLast((one) => one.number === number);
    if (picture) picture.drawnAt ??= Date.now();
  }

  /**
   * Returns the time span whose state of the page the player acted on, in epoch milliseconds, if this picture is on their
   * screen. Undefined: they can't have seen this document yet.
   */
  spanBehind(number: number): { from: number; to: number } | undefined {
    const now = Date.now();
    const picture = this._pictures.findLast(
      (one) => one.number <= number && one.drawnAt !== undefined && one.drawnAt <= now - reactionMs,
    );
    if (!picture || picture.number < this._firstNumber) return undefined;
    const { madeAt, until = now } = picture;
    // Another picture right after this one may show changes that this one lacks.
    const from = until - madeAt < nextPictureMs ? madeAt - maxLagMs : Math.max(madeAt, until - maxDrawMs);
    return { from, to: Math.max(from, madeAt) };
  }
}
