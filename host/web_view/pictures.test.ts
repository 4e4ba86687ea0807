import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WebSocket } from "ws";
import { EventEmitter } from "../events.ts";
import type { TestPlatform } from "../testing.ts";
import type { Engine } from "./engine.ts";
import type { Page } from "./page.ts";
import type { PageEvents } from "./page_events.ts";
import { PictureStream, type ShownView } from "./picture_stream.ts";
import { serveLiveView } from "./pictures.ts";
import { TestScreen } from "./testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A page whose pictures are texts. Like the real engine, it skips changes while two pictures are unacknowledged. */
class FakePage {
  isInFront = true;
  readonly navigation = { documentNumber: 1 };
  scrollY = 0;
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
    const size = { deviceWidth: 400, deviceHeight: 600, pageScaleFactor: 1 };
    const metadata = { ...size, timestamp: Date.now() / 1000, scrollOffsetX: 0, scrollOffsetY: this.scrollY };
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

test("holds pictures back while the scroll bar fades after a swipe, but not after a tap or in a new document", async () => {
  const page = new FakePage();
  let pictureCount = 0;
  const socket = { send: () => queueMicrotask(() => stream.onPictureDrawn(++pictureCount, undefined)) };
  const stream = new PictureStream(
    Object.assign(socket, { once() {}, ping() {} }) as unknown as WebSocket,
    () => {},
    () => {},
  );
  stream.start(page as unknown as Page, { width: 400, height: 600, screenPixelRatio: 1 } as ShownView);
  /** Scrolls to a position, and returns how many pictures show the changes in the 0.8 s after the last scrolling. */
  const scrollAndCountPictures = async (scrollY: number) => {
    page.scrollY = scrollY;
    page.change("scrolled", 5);
    await vi.advanceTimersByTimeAsync(150);
    const countBefore = pictureCount;
    for (let change = 0; change < 16; change++) {
      page.change(`change ${change}`, 5);
      await vi.advanceTimersByTimeAsync(50);
    }
    return pictureCount - countBefore;
  };
  await vi.advanceTimersByTimeAsync(1000);
  stream.onUserInput(true);
  expect(await scrollAndCountPictures(300)).toBeLessThan(3);

  // The user still scrolls the old document when the new one begins at its top.
  stream.onUserInput(true);
  page.navigation.documentNumber = 2;
  expect(await scrollAndCountPictures(0)).toBeGreaterThan(7);
  expect(await scrollAndCountPictures(500)).toBeGreaterThan(7);
  // The user taps with a slight movement, which doesn't scroll the page.
  stream.onUserInput(true);
  expect(await scrollAndCountPictures(500)).toBeGreaterThan(7);
  stream.end();
});
