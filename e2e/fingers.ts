import type { CDPSession, Locator, Page } from "playwright-core";
import { minNoticeMs } from "../src/utils/pause.ts";

export interface Point {
  x: number;
  y: number;
}

/** Returns the middle of a control, once the control stands still and can be tapped. */
export async function getTapPoint(control: Locator): Promise<Point> {
  await control.tap({ trial: true });
  const { x, y, width, height } = (await control.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

/**
 * Waits until the app no longer ignores a tap or Enter as accidental, e.g. on a question that the last tap has opened.
 */
export const waitUntilNextTapAccepted = (page: Page) => page.waitForTimeout(minNoticeMs + 100);

/** Waits until an element appears. Returns whether a tap in the next frame would reach the element. */
export const isTappableWhenItAppears = (page: Page, selector: string) =>
  page.evaluate(
    (selector) =>
      new Promise<boolean>((done) => {
        const waitForElement = () => {
          const element = document.querySelector(selector);
          const checkTapTarget = () => {
            const { x, y, width, height } = element!.getBoundingClientRect();
            done(element!.contains(document.elementFromPoint(x + width / 2, y + height / 2)));
          };
          requestAnimationFrame(element ? checkTapTarget : waitForElement);
        };
        waitForElement();
      }),
    selector,
  );

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/**
 * Touches the screen with one or two fingers, for gestures that Playwright lacks. Points are relative to the window.
 */
export class Fingers {
  private readonly _session: CDPSession;
  /** Number of sent touch events, to notice whether there were any since. */
  sentTouchEventCount = 0;

  private constructor(session: CDPSession) {
    this._session = session;
  }
  static async create(page: Page) {
    return new Fingers(await page.context().newCDPSession(page));
  }

  async sendTouchEvent(type: "touchStart" | "touchMove" | "touchEnd", ...points: Point[]) {
    await this._sendTouchEventWithTimestamp(type, points, Date.now());
  }
  private async _sendTouchEventWithTimestamp(
    type: "touchStart" | "touchMove" | "touchEnd",
    points: Point[],
    time: number,
  ) {
    this.sentTouchEventCount++;
    const touchPoints = points.map(({ x, y }, id) => ({ x, y, id }));
    await this._session.send("Input.dispatchTouchEvent", { type, touchPoints, timestamp: time / 1000 });
  }

  /** Taps a point. Sends both events at once, because a late second one would make the app see a long press. */
  async tap(point: Point) {
    await Promise.all([this.sendTouchEvent("touchStart", point), this.sendTouchEvent("touchEnd")]);
  }

  /** Taps twice. The time stamps are those of a quick user, however busy the machine is. */
  async doubleTap(point: Point) {
    const start = Date.now();
    for (const time of [start, start + 120]) {
      await this._sendTouchEventWithTimestamp("touchStart", [point], time);
      await this._sendTouchEventWithTimestamp("touchEnd", [], time + 40);
    }
  }

  /**
   * Moves a finger in steps of one frame, and lifts it while it still moves. The time stamps don't depend on the
   * machine's speed.
   */
  async swipe(from: Point, to: Point, steps = 8) {
    const start = Date.now();
    await this._sendTouchEventWithTimestamp("touchStart", [from], start);
    for (let step = 1; step <= steps; step++) {
      const fraction = step / steps;
      const point = { x: from.x + (to.x - from.x) * fraction, y: from.y + (to.y - from.y) * fraction };
      await pause(Math.max(start + step * 16 - Date.now(), 0));
      await this._sendTouchEventWithTimestamp("touchMove", [point], start + step * 16);
    }
    await this._sendTouchEventWithTimestamp("touchEnd", [], start + steps * 16 + 8);
  }

  async longPress(point: Point, ms = 700) {
    await this.sendTouchEvent("touchStart", point);
    await pause(ms);
    await this.sendTouchEvent("touchEnd");
  }

  /**
   * Moves two fingers apart or together. `startDistance` and `endDistance`: their distance from the point at the
   * beginning and end, in pixels.
   */
  async pinch({ x, y }: Point, startDistance: number, endDistance: number) {
    const getFingerPoints = (distance: number): [Point, Point] => [
      { x, y: y - distance },
      { x, y: y + distance },
    ];
    await this.sendTouchEvent("touchStart", ...getFingerPoints(startDistance));
    for (let step = 1; step <= 10; step++) {
      await this.sendTouchEvent(
        "touchMove",
        ...getFingerPoints(startDistance + ((endDistance - startDistance) * step) / 10),
      );
      await pause(16);
    }
    await this.sendTouchEvent("touchEnd");
  }
}
