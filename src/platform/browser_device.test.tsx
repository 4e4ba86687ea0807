/*
 * Runs the device made by `createBrowserDevice` against replaced browser functions and checks
 * which of them it calls, and when. Where a browser function matters, the test swaps in its own
 * and keeps the browser's state in local flags and lists, which it reads back afterwards. Toasts
 * are recorded, and running the action of a recorded toast plays the part of the user's tap.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { recordToasts } from "../utils/testing.ts";
import type { ToastRequest } from "../utils/toasts.ts";
import { createBrowserDevice } from "./browser_device.ts";

// Undoes the spies only. Stubbed globals and fake timers outlast it, so the tests that use them
// switch them back themselves.
afterEach(() => {
  vi.restoreAllMocks();
});

test("asks for a tap where the browser requires one, with one question at a time", () => {
  // The second callback takes a closed toast out of the very list that `recordToasts` returns, so
  // it may run only after that call has finished.
  const shownToasts: ToastRequest[] = recordToasts(
    (toast) => toast,
    (toast) => shownToasts.splice(shownToasts.indexOf(toast), 1),
  );
  // This window has no `opener` at first, so the null check below passes only if the device has
  // assigned it.
  const openedWindow = { close: vi.fn() as () => void, location: { href: "about:blank" } } as Window;
  // A blocked `window.open` returns null, so both links below end in a toast.
  const openSpy = vi.spyOn(window, "open").mockReturnValue(null);
  const browserDevice = createBrowserDevice();
  browserDevice.openUrlExternally("https://a.test/x");
  browserDevice.openUrlExternally("discord:app");
  expect(shownToasts.map(({ text }) => text)).toEqual(['Open another app for "discord:"?']);
  openSpy.mockReturnValue(openedWindow);
  shownToasts[0]!.action!.run();
  expect(String(openSpy.mock.lastCall![0])).toBe("discord:app");
  // The opened website must not have access to the app's window.
  expect(openedWindow.opener).toBeNull();
  // Some browsers leave an empty window behind after opening another app.
  expect(openedWindow.close).not.toHaveBeenCalled();
  // The device listens for the focus once the window is open, and closes it only if its address is
  // still about:blank.
  window.dispatchEvent(new Event("focus"));
  expect(openedWindow.close).toHaveBeenCalledTimes(1);

  // Some browsers open mail links on a website, whose window must stay open.
  const mailWindow = { close: vi.fn() as () => void } as Window;
  // Reading the address throws, as it does for a window of another origin. The device then counts
  // the window as not empty.
  Object.defineProperty(mailWindow, "location", {
    get() {
      throw new DOMException("Blocked a frame", "SecurityError");
    },
  });
  openSpy.mockReturnValue(mailWindow);
  browserDevice.openUrlExternally("mailto:mara@a.test");
  // The mail link has either opened at once or is waiting in a toast, and the loop covers both. It
  // walks a copy, as closing a toast shortens the original list.
  for (const { action } of [...shownToasts]) action!.run();
  window.dispatchEvent(new Event("focus"));
  expect(mailWindow.opener).toBeNull();
  expect(mailWindow.close).not.toHaveBeenCalled();
});

// A scheme passes unless the device's pattern lists it, so the unlisted `intent:` is let through.
// The last three are valid URLs and fail only because of their scheme.
test.each([
  ["discord:app", true],
  ["intent://x#Intent;end", true],
  ["javascript:alert(1)", false],
  ["data:text/html,x", false],
  ["file:///etc/passwd", false],
])("checks whether %s may be opened: %s", (url, may) => expect(createBrowserDevice().isUrlSafeToOpen(url)).toBe(may));

test("saves one file after a double tap, but saves other content and later requests", async () => {
  // Has to come before the first save, whose reset timer would otherwise run on the real clock.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const savedNames: string[] = [];
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    savedNames.push(this.download);
  });
  const { saveFile } = createBrowserDevice();
  // The device compares contents, not names. Here equal names give equal contents, so the name
  // alone decides what counts as a repeat.
  const saveTestFile = (name: string) => saveFile(name, `all of ${name}`, "text/plain");
  await saveTestFile("friends");
  await saveTestFile("friends");
  await saveTestFile("targets");
  // 2000 ms is past the 1000 ms after which the device forgets the last content, so "targets" is
  // saved again. The second "friends" came with no time in between and was dropped.
  vi.advanceTimersByTime(2000);
  await saveTestFile("targets");
  expect(savedNames).toEqual(["friends", "targets", "targets"]);
});

test("plays later alerts on an iPhone after a tap has prepared the audio player", () => {
  let isTap = false;
  let isReady = false;
  const playedSounds: unknown[] = [];
  vi.spyOn(HTMLMediaElement.prototype, "load").mockImplementation(() => {
    isReady ||= isTap;
  });
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(async function (this: HTMLMediaElement) {
    // The device plays a muted sound as soon as it is created, which must neither fail nor enter
    // the list.
    if (this.muted) return;
    if (!isReady) throw new DOMException("This is no tap", "NotAllowedError");
    playedSounds.push(this.src.split("/").at(-1));
  });
  const { playSound: play } = createBrowserDevice();
  // This sound is refused. The device removes its tap listeners only after a sound has played, so
  // the touch below still reaches them.
  play("alerts/tick.wav");
  isTap = true;
  document.body.dispatchEvent(new Event("touchend", { bubbles: true }));
  isTap = false;
  play("alerts/alert1.wav");
  expect(playedSounds).toEqual(["alert1.wav"]);
});

test("can play alerts in a background tab once a muted sound has played in front", async () => {
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  let onShown: (value?: undefined) => void = () => undefined;
  const audibleSounds: string[] = [];
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(function (this: HTMLMediaElement) {
    if (!this.muted) audibleSounds.push(this.src);
    // The promise stays open until the test calls `onShown`, which decides when the muted sound
    // counts as played.
    return new Promise((done) => {
      onShown = done;
    });
  });
  const { canPlaySound } = createBrowserDevice();
  expect(canPlaySound()).toBe(false);
  hidden.mockReturnValue(false);
  expect(canPlaySound()).toBe(true);
  onShown();
  // Lets the device's `then` callback run first. Without this step the hidden tab would still give
  // false.
  await Promise.resolve();
  hidden.mockReturnValue(true);
  expect(canPlaySound()).toBe(true);
  expect(audibleSounds).toEqual([]);
});

test("removes the focus from text fields, but not from buttons", () => {
  const { closeKeyboard } = createBrowserDevice();
  const [field, button] = ["input", "button"].map((name) => document.body.appendChild(document.createElement(name)));
  // The button comes last, so it still has the focus after the loop unless `closeKeyboard` took it
  // away.
  for (const element of [field!, button!]) {
    element.focus();
    closeKeyboard();
  }
  expect(document.activeElement).toBe(button);
  field!.focus();
  closeKeyboard();
  expect(document.activeElement).toBe(document.body);
});

test("leaves full screen again if the user switched it off before the phone granted it", async () => {
  // Gives the same answer to every query, so the device also finds the coarse pointer without
  // which it wouldn't request full screen.
  vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  let isFullScreen = false;
  let grantFullScreen = () => {};
  vi.stubGlobal("navigator", { userActivation: { isActive: true } });
  Object.defineProperty(document, "fullscreenElement", {
    configurable: true,
    get: () => (isFullScreen ? document.body : null),
  });
  document.documentElement.requestFullscreen = () =>
    new Promise((done) => {
      grantFullScreen = () => {
        isFullScreen = true;
        done();
      };
    });
  document.exitFullscreen = async () => {
    isFullScreen = false;
  };
  const browserDevice = createBrowserDevice();
  browserDevice.setFullScreenOnPhone(true, false);
  // Nothing is full screen yet, so there is nothing to leave. The device only notes the wish and
  // acts on it when the grant arrives.
  browserDevice.setFullScreenOnPhone(false, false);
  grantFullScreen();
  await vi.waitFor(() => expect(isFullScreen).toBe(false));
  browserDevice.setFullScreenOnPhone(true, false);
  grantFullScreen();
  // The device checks its wish in this step. Without the wait, the test would pass before it could
  // have left full screen.
  await Promise.resolve();
  expect(isFullScreen).toBe(true);
  vi.unstubAllGlobals();
});

test("copies a text that is still loading, and asks for a tap if the browser has refused", async () => {
  let isRefused = false;
  let clipboard = "";
  vi.stubGlobal(
    "ClipboardItem",
    class {
      types: Record<string, Promise<Blob>>;
      constructor(types: Record<string, Promise<Blob>>) {
        this.types = types;
      }
    },
  );
  const write = async ([item]: { types: Record<string, Promise<Blob>> }[]) => {
    // Waits for the text before it writes or refuses, so a pending text delays only its own write.
    const text = await (await item!.types["text/plain"]!).text();
    if (isRefused) throw new DOMException("The document isn't focused", "NotAllowedError");
    clipboard = text;
  };
  vi.stubGlobal("navigator", { clipboard: { write } });
  onTestFinished(() => void vi.unstubAllGlobals());
  // Makes the fallback with the text field fail too. Otherwise a refused write would never lead to
  // a toast.
  document.execCommand = () => false;
  const tapRequests = recordToasts((toast) => toast);
  const { copyText: copy } = createBrowserDevice();
  const lateText = Promise.withResolvers<string>();
  const lateCopy = copy(lateText.promise);
  // Finishes while the first copy is still waiting. The late text then replaces this one, as the
  // write that ends last wins.
  await copy("an address");
  expect(clipboard).toBe("an address");
  lateText.resolve("receipt");
  await lateCopy;
  expect(clipboard).toBe("receipt");
  expect(tapRequests).toEqual([]);

  isRefused = true;
  const refusedCopy = copy(Promise.resolve("another receipt"));
  await vi.waitFor(() => expect(tapRequests).toHaveLength(1));
  expect(clipboard).toBe("receipt");
  isRefused = false;
  tapRequests[0]!.action!.run();
  // Settles only once the repeated write has succeeded. The toast's 30-second timer can no longer
  // reject the promise after that.
  await refusedCopy;
  expect(clipboard).toBe("another receipt");
});
