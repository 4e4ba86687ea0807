import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createBrowserDevice } from "../../../platform/browser_device.ts";
import type { LiveViewRequest } from "../../../platform/live_view_protocol.ts";
import { type Platform, setPlatform } from "../../../platform/platform.ts";
import { PictureState } from "./picture_state.ts";
import type { MessageFromWorker, MessageToWorker } from "./picture_worker.ts";

const sentRequests: LiveViewRequest[] = [];
/** The worker that all live views share. */
let worker: { onmessage?: (event: { data: MessageFromWorker }) => void } | undefined;
beforeEach(() => {
  sentRequests.length = 0;
});

/** Shows a web view of 400 x 600 pixels and returns its element. */
function showWebView() {
  vi.stubGlobal(
    "Worker",
    class {
      onmessage?: (event: { data: MessageFromWorker }) => void;
      constructor() {
        worker ??= this;
      }
      postMessage(message: MessageToWorker) {
        if ("send" in message) sentRequests.push(message.send);
      }
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  HTMLCanvasElement.prototype.transferControlToOffscreen = () => ({}) as OffscreenCanvas;
  setPlatform({ clientDevice: createBrowserDevice(), getHostWebSocketArgs: () => ({}) } as unknown as Platform);
  const element = document.createElement("div");
  Object.defineProperties(element, { clientWidth: { value: 400 }, clientHeight: { value: 600 } });
  const doNothing = () => undefined;
  const state = new PictureState({
    webViewId: "1",
    isPullToRefreshEnabled: false,
    onRefresh: doNothing,
    onLinkOrImageLongPress: doNothing,
  });
  onTestFinished(state.attachToContainer(element));
  state.setShown(true);
  return element;
}

test("leaves a resting finger to the web page, accepts a second one, and vibrates only if a menu opens", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const vibrate = vi.fn();
  vi.stubGlobal("navigator", { vibrate });
  const element = showWebView();
  const dispatchTouch = (type: string, identifier: number, timeStamp: number) => {
    const event = Object.assign(new Event(type), { changedTouches: [{ identifier, clientX: 10, clientY: 20 }] });
    Object.defineProperty(event, "timeStamp", { value: timeStamp });
    element.dispatchEvent(event);
  };
  dispatchTouch("touchstart", 1, 1000);
  vi.advanceTimersByTime(600);
  dispatchTouch("touchstart", 2, 1600);
  dispatchTouch("touchend", 2, 1700);
  dispatchTouch("touchend", 1, 1700);
  // Lifts the finger after 450 ms, but reports that only after the timer for long presses has fired. The web page must
  // not treat this touch as a tap.
  dispatchTouch("touchstart", 1, 2000);
  vi.advanceTimersByTime(600);
  dispatchTouch("touchend", 1, 2450);
  const requestSummaries = sentRequests.map((request) =>
    request.is === "touch" ? [request.type, request.points.length] : request.is,
  );
  expect(requestSummaries).toEqual([
    "show",
    ["start", 1],
    "hold",
    ["start", 2],
    ["end", 1],
    ["end", 0],
    ["start", 1],
    "hold",
    ["end", 0],
  ]);
  expect(sentRequests.at(-1)).toMatchObject({ time: 2501 });

  const [{ view }] = sentRequests as [LiveViewRequest];
  const longPressEvent = {
    is: "held",
    view,
    hit: { type: 0, extra: null, url: null },
    editable: false,
  } as const;
  worker!.onmessage!({ data: { news: { ...longPressEvent, takes: false } } });
  expect(vibrate).not.toHaveBeenCalled();
  worker!.onmessage!({ data: { news: { ...longPressEvent, takes: true } } });
  // Checks that the device vibrates. Numbers at odd indexes are pauses.
  const vibrationPattern: number[] = vibrate.mock.lastCall![0];
  expect(vibrationPattern.some((ms, place) => place % 2 === 0 && ms > 0)).toBe(true);
});

test("requests sharper pictures each time that the window moves to a monitor with another pixel ratio", () => {
  const mediaQueries: EventTarget[] = [];
  vi.stubGlobal("matchMedia", () => {
    mediaQueries.push(new EventTarget());
    return mediaQueries.at(-1);
  });
  vi.stubGlobal("devicePixelRatio", 1);
  showWebView();
  for (const ratio of [2, 1.5]) {
    vi.stubGlobal("devicePixelRatio", ratio);
    mediaQueries.at(-1)!.dispatchEvent(new Event("change"));
  }
  expect(sentRequests.map((request) => request.is === "show" && request.ratio)).toEqual([1, 2, 1.5]);
});

test("ignores a press on a picture that has just moved under the finger", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let reportResize: () => void = () => undefined;
  vi.stubGlobal(
    "ResizeObserver",
    class {
      constructor(callback: () => void) {
        reportResize = callback;
      }
      observe() {}
      disconnect() {}
    },
  );
  const element = showWebView();
  const [{ view }] = sentRequests as [LiveViewRequest];
  const drawnPicture = { view, picture: 7, width: 400, height: 600, pageScale: 1, scrollX: 0, scrollY: 0 };
  worker!.onmessage!({ data: { drawn: drawnPicture } });
  const getPictureOfPress = (ms: number, top: number) => {
    element.getBoundingClientRect = () => new DOMRect(0, top, 400, 600);
    reportResize();
    vi.advanceTimersByTime(ms);
    element.dispatchEvent(Object.assign(new Event("touchstart"), { changedTouches: [{ identifier: 1 }] }));
    element.dispatchEvent(Object.assign(new Event("touchend"), { changedTouches: [{ identifier: 1 }] }));
    return sentRequests.at(-1)!.seen!.picture;
  };
  expect([
    getPictureOfPress(0, 50),
    getPictureOfPress(100, 94),
    getPictureOfPress(300, 50),
    getPictureOfPress(0, 50),
  ]).toEqual([7, 0, 7, 7]);
});

test("ends hover effects when the mouse leaves the picture", () => {
  const element = showWebView();
  element.dispatchEvent(new MouseEvent("mouseleave", { clientX: 200, clientY: 300 }));
  expect(sentRequests.at(-1)).toMatchObject({ is: "mouse", type: "move", x: -1, y: 300 });
});

test("lets the browser zoom the app once the web page has ignored Ctrl and the wheel", () => {
  const element = showWebView();
  const [{ view }] = sentRequests as [LiveViewRequest];
  const isBrowserZoomPrevented = () => {
    const event = new Event("wheel", { cancelable: true });
    return !element.dispatchEvent(Object.assign(event, { deltaY: 100, ctrlKey: true }));
  };
  const reportToClient = (isHandled: boolean) =>
    worker!.onmessage!({ data: { news: { is: "ctrlWheel", view, isHandled } } });
  expect(isBrowserZoomPrevented()).toBe(true);
  reportToClient(false);
  expect(isBrowserZoomPrevented()).toBe(false);
  reportToClient(true);
  expect(isBrowserZoomPrevented()).toBe(true);
});
