import type { PictureRequest, Seen } from "../../src/platform/picture_wire.ts";

type Pointed = Extract<PictureRequest, { is: "touch" | "mouse" }>;
/** `rolls`: the finger stops a page that scrolls, and means nothing else. */
export type Verdict = "counts" | "rolls" | "missed";

interface Press {
  /** Also what the player did after it, which must not overtake it. */
  held: (Pointed | (() => void))[];
  verdict: Verdict | undefined;
  from: { x: number; y: number };
  /** How far the finger has got. */
  far: number;
  isOver: boolean;
}

/** A finger that goes further scrolls, whatever it came down on. */
const slop = 10;
/** The engine may take a shorter way for a tap. */
const surelyNoTap = 25;

const isOne = (buttons: number) => (buttons & (buttons - 1)) === 0;
const isFirst = ({ type, points }: Extract<Pointed, { is: "touch" }>) => type === "start" && points.length === 1;

/**
 * Lets through what the player's finger and mouse do, but presses only where they hit what the player saw. Each is judged
 * once, at its start. Fingers that scroll wait for nothing.
 */
export class Presses {
  private readonly _play: (request: Pointed) => void;
  private readonly _judge: (x: number, y: number, seen: Seen | undefined) => Promise<Verdict>;
  private readonly _missed: () => void;
  /** In their order; the last one may still go on. */
  private _presses: Press[] = [];
  /** What became of the newest one. */
  verdict: Promise<Verdict> = Promise.resolve("counts");

  constructor(play: Presses["_play"], judge: Presses["_judge"], missed: () => void) {
    this._play = play;
    this._judge = judge;
    this._missed = missed;
  }

  take(request: Pointed) {
    const isMouse = request.is === "mouse";
    const last = this._presses.at(-1);
    const point = isMouse ? request : request.points[0];
    const begins = isMouse ? request.type === "down" && isOne(request.buttons) : isFirst(request);
    // Its end may have got lost, as when the page was hidden under the finger.
    if (begins && last) last.isOver = true;
    if (last && !last.isOver) {
      last.held.push(request);
      if (!isMouse && request.points.length > 1) last.far = Number.POSITIVE_INFINITY;
      else if (!isMouse && point)
        last.far = Math.max(last.far, Math.hypot(point.x - last.from.x, point.y - last.from.y));
      last.isOver = isMouse ? request.buttons === 0 : request.points.length === 0;
    } else if (begins && point) {
      const press: Press = { held: [request], verdict: undefined, from: point, far: 0, isOver: false };
      this._presses.push(press);
      this.verdict = this._judge(point.x, point.y, request.seen);
      const judged = (verdict: Verdict) => {
        press.verdict = verdict;
        this._goOn();
      };
      // A page that can't answer has changed nothing either.
      this.verdict.then(judged, () => judged("counts"));
    } else if (this._presses.length === 0) this._play(request);
    this._goOn();
  }

  /** Does it once all presses before it are judged. */
  after(work: () => void) {
    const last = this._presses.at(-1);
    if (last?.held.length) last.held.push(work);
    else work();
    this._goOn();
  }

  private _goOn() {
    for (let press = this._presses[0]; press; press = this._presses[0]) {
      const { verdict, held, far, isOver } = press;
      if (far > slop || (verdict !== undefined && verdict !== "missed")) {
        for (const one of held.splice(0)) typeof one === "function" ? one() : this._play(this._asMeant(one, press));
        if (isOver && verdict === "rolls" && far < surelyNoTap) this._missed();
      } else if (verdict === "missed") {
        // It may still turn out to scroll.
        press.held = held.filter((one) => typeof one !== "function");
        for (const one of held) if (typeof one === "function") one();
        if (isOver) this._missed();
      } else return;
      if (!isOver) return;
      this._presses.shift();
    }
  }

  /** A finger that only scrolls, or stops what scrolls, never taps. */
  private _asMeant(request: Pointed, { verdict, far }: Press): Pointed {
    const isEnd = request.is === "touch" && request.type === "end" && request.points.length === 0;
    return isEnd && verdict !== "counts" && far < surelyNoTap ? { ...request, type: "cancel" } : request;
  }
}
