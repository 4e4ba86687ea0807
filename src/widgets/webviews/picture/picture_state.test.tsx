import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createBrowserHand } from "../../../platform/browser_hand.ts";
import type { PictureRequest } from "../../../platform/picture_wire.ts";
import { type Platform, setPlatform } from "../../../platform/platform.ts";
import { PictureState } from "./picture_state.ts";
import type { ToWorker } from "./picture_worker.ts";

const sent: PictureRequest[] = [];
beforeEach(() => {
  sent.length = 0;
});

/** A page of 400 x 600 on the screen. */
function shownPage() {
  vi.stubGlobal(
    "Worker",
    class {
      postMessage(message: ToWorker) {
        if ("send" in message) sent.push(message.send);
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  HTMLCanvasElement.prototype.transferControlToOffscreen = () => ({}) as OffscreenCanvas;
  setPlatform({ hand: createBrowserHand(), line: () => ({}) } as unknown as Platform);
  const element = document.createElement("div");
  Object.defineProperties(element, { clientWidth: { value: 400 }, clientHeight: { value: 600 } });
  const nothing = () => undefined;
  const state = new PictureState({
    id: "1",
    pullToRefresh: false,
    takesKeys: false,
    onRefresh: nothing,
    onHeld: nothing,
  });
  onTestFinished(state.attach(element));
  state.show(true);
  return element;
}

test("a finger that rests on a page feels that it is answered", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const vibrate = vi.fn();
  vi.stubGlobal("navigator", { vibrate });
  const page = shownPage();
  const touch = { identifier: 1, clientX: 10, clientY: 20 };
  page.dispatchEvent(Object.assign(new Event("touchstart"), { changedTouches: [touch] }));
  vi.advanceTimersByTime(1000);
  // Every second number is a rest.
  const pattern: number[] = vibrate.mock.lastCall![0];
  expect(pattern.some((ms, place) => place % 2 === 0 && ms > 0)).toBe(true);
});

test("a page gets sharp again when its window comes to a finer monitor, each time", () => {
  const queries: EventTarget[] = [];
  vi.stubGlobal("matchMedia", () => {
    queries.push(new EventTarget());
    return queries.at(-1);
  });
  vi.stubGlobal("devicePixelRatio", 1);
  shownPage();
  for (const ratio of [2, 1.5]) {
    vi.stubGlobal("devicePixelRatio", ratio);
    queries.at(-1)!.dispatchEvent(new Event("change"));
  }
  expect(sent.map((request) => request.is === "show" && request.ratio)).toEqual([1, 2, 1.5]);
});
