import type { LiveViewRequest, SeenPicture } from "../../src/platform/live_view_protocol.ts";
import type { Shift } from "./page_script_messages.ts";

type Pointed = Extract<LiveViewRequest, { is: "touch" | "mouse" }>;
/**
 * How far the pressed thing has moved since the player's picture. "scrolls": the finger stops a page that scrolls, and
 * means nothing else. "missed": what the player saw there is gone.
 */
export type Verdict = Shift | "scrolls" | "missed";

interface Press {
  /** What the player did since the press began, later keys included: they must not overtake it. */
  held: (Pointed | (() => void))[];
  verdict: Verdict | undefined;
  from: { x: number; y: number };
  /** How far the finger has got from there, in pixels. */
  distance: number;
  isOver: boolean;
}

/** A finger that goes further scrolls, whatever it came down on. */
const slop = 10;
/** The engine may take a shorter movement for a tap. */
const minScroll = 25;
export const unmoved: Shift = { dx: 0, dy: 0 };

const isOne = (buttons: number) => (buttons & (buttons - 1)) === 0;
const isFirst = ({ type, points }: Extract<Pointed, { is: "touch" }>) => type === "start" && points.length === 1;

function shifted(request: Pointed, { dx, dy }: Shift): Pointed {
  if (request.is === "mouse") return { ...request, x: request.x + dx, y: request.y + dy };
  return { ...request, points: request.points.map((point) => ({ ...point, x: point.x + dx, y: point.y + dy })) };
}

/**
 * Passes on what the player's fingers and mouse do. Each press is judged once, at its start: it goes to what the player saw,
 * also if that has moved since, or nowhere. Fingers that scroll wait for nothing.
 */
export class Presses {
  private readonly _play: (request: Pointed) => void;
  private readonly _judge: (x: number, y: number, seen: SeenPicture | undefined) => Promise<Verdict>;
  private readonly _onMissed: (isScrolling: boolean) => void;
  /** In their order; the last one may still go on. */
  private _presses: Press[] = [];
  /** The verdict on the newest press. */
  verdict: Promise<Verdict> = Promise.resolve(unmoved);

  constructor(play: Presses["_play"], judge: Presses["_judge"], onMissed: Presses["_onMissed"]) {
    this._play = play;
    this._judge = judge;
    this._onMissed = onMissed;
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
      if (!isMouse && request.points.length > 1) last.distance = Number.POSITIVE_INFINITY;
      else if (!isMouse && point)
        last.distance = Math.max(last.distance, Math.hypot(point.x - last.from.x, point.y - last.from.y));
      last.isOver = isMouse ? request.buttons === 0 : request.points.length === 0;
    } else if (begins && point) {
      const press: Press = { held: [request], verdict: undefined, from: point, distance: 0, isOver: false };
      this._presses.push(press);
      this.verdict = this._judge(point.x, point.y, request.seen);
      const onJudged = (verdict: Verdict) => {
        press.verdict = verdict;
        this._proceed();
      };
      this.verdict.then(onJudged, () => onJudged("missed"));
    } else if (this._presses.length === 0) this._play(request);
    this._proceed();
  }

  /** Does the work once all presses before it are judged. */
  after(work: () => void) {
    const last = this._presses.at(-1);
    if (last?.held.length) last.held.push(work);
    else work();
    this._proceed();
  }

  private _proceed() {
    for (let press = this._presses[0]; press; press = this._presses[0]) {
      const { verdict, held, distance, isOver } = press;
      if (distance > slop || (verdict !== undefined && verdict !== "missed")) {
        for (const one of held.splice(0)) typeof one === "function" ? one() : this._play(this._asMeant(one, press));
        if (isOver && verdict === "scrolls" && distance < minScroll) this._onMissed(true);
      } else if (verdict === "missed") {
        // It may still turn out to scroll.
        press.held = held.filter((one) => typeof one !== "function");
        for (const one of held) if (typeof one === "function") one();
        if (isOver) this._onMissed(false);
      } else return;
      if (!isOver) return;
      this._presses.shift();
    }
  }

  private _asMeant(request: Pointed, { verdict, distance }: Press): Pointed {
    if (typeof verdict === "object") return shifted(request, verdict);
    // A finger that only scrolls, or stops what scrolls, never taps.
    const isEnd = request.is === "touch" && request.type === "end" && request.points.length === 0;
    return isEnd && distance < minScroll ? { ...request, type: "cancel" } : request;
  }
}
