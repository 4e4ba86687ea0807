import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WebSocket } from "ws";
import { EventEmitter } from "../events.ts";
import type { TestPlatform } from "../testing.ts";
import type { Engine } from "./engine.ts";
import type { PageEvents } from "./page_events.ts";
import { serveLiveView } from "./pictures.ts";
import { TestScreen } from "./testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose pictures are texts. Like the real engine, it skips changes while two pictures are unacknowledged. */
class FakePage {
  isInFront = true;
  readonly navigation = {};
  screencastStartCount = 0;
  private _text = "at rest";
  private _unacknowledgedCount = 0;
  private _onFrame = (_frame: object) => {};

  readonly session = {
    on: (event: string, listener: (frame: object) => void) => {
      if (event === "Page.screencastFrame") this._onFrame = listener;
      return () => {};
    },
    post: (method: string) => {
      if (method !== "Page.startScreencast") return;
      this.screencastStartCount++;
      this._unacknowledgedCount = 0;
      setTimeout(() => this.change(this._text, 10), 5);
    },
    send: async () => void this._unacknowledgedCount--,
  };
  readonly events = new EventEmitter<PageEvents>();
  requestFieldsAndSelection() {}

  /** Changes the page. Its picture is ready after `encodingMs`. */
  change(text: string, encodingMs: number) {
    this._text = text;
    if (this._unacknowledgedCount === 2) return;
    this._unacknowledgedCount++;
    const metadata = { timestamp: Date.now() / 1000, deviceWidth: 400, deviceHeight: 600, pageScaleFactor: 1 };
    setTimeout(() => this._onFrame({ data: btoa(text), metadata, sessionId: 1 }), encodingMs);
  }
}

test("ends with a picture of the final page if an older picture arrives after a newer one", async () => {
  const page = new FakePage();
  const engine = {
    views: new Map([["tab", { page }]]),
    addPageCreatedOrShownListener: () => () => {},
    setHasMouse() {},
    async setViewSize() {},
    async showView() {},
  } as unknown as Engine;
  const socketHandlers = new Map([["/pictures", (socket: WebSocket) => serveLiveView(engine, socket, "page")]]);
  const screen = new TestScreen({ socketHandlers } as unknown as TestPlatform);
  screen.send({ is: "show", view: 1, id: "tab", width: 400, height: 600, ratio: 1 });
  await vi.advanceTimersByTimeAsync(2000);
  const startCountAtRest = page.screencastStartCount;

  page.change("detailed", 150);
  await vi.advanceTimersByTimeAsync(20);
  page.change("simple", 10);
  await vi.advanceTimersByTimeAsync(5);
  page.change("final", 10);
  await vi.advanceTimersByTimeAsync(10_000);
  const shownTexts = screen.pictures.map(({ jpeg }) => Buffer.from(jpeg).toString());
  expect(shownTexts).toEqual(["at rest", "simple", "final"]);
  // Expects no further restarts while the page is at rest.
  expect([startCountAtRest, page.screencastStartCount]).toEqual([1, 2]);
  screen.close();
});
