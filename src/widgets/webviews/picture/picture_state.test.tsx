import { expect, onTestFinished, test, vi } from "vitest";
import { createBrowserHand } from "../../../platform/browser_hand.ts";
import { type Platform, setPlatform } from "../../../platform/platform.ts";
import { PictureState } from "./picture_state.ts";

test("a finger that rests on a page feels that it is answered", () => {
  vi.useFakeTimers();
  const vibrate = vi.fn();
  vi.stubGlobal("navigator", { vibrate });
  vi.stubGlobal(
    "Worker",
    class {
      postMessage() {}
    },
  );
  HTMLCanvasElement.prototype.transferControlToOffscreen = () => ({}) as OffscreenCanvas;
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  setPlatform({ hand: createBrowserHand(), line: () => ({}) } as unknown as Platform);
  const element = document.createElement("div");
  const state = new PictureState({
    id: "1",
    pullToRefresh: false,
    takesKeys: false,
    onRefresh: () => undefined,
    onHeld: () => undefined,
  });
  onTestFinished(state.attach(element));
  const touch = { identifier: 1, clientX: 10, clientY: 20 };
  element.dispatchEvent(Object.assign(new Event("touchstart"), { changedTouches: [touch] }));
  vi.advanceTimersByTime(1000);
  // Every second number is a rest.
  const pattern: number[] = vibrate.mock.lastCall![0];
  expect(pattern.some((ms, place) => place % 2 === 0 && ms > 0)).toBe(true);
});
