import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { recordToasts } from "../utils/testing.ts";
import type { ToastRequest } from "../utils/toasts.ts";
import { createBrowserDevice } from "./browser_device.ts";

afterEach(() => {
  vi.restoreAllMocks();
});

test("asks for a tap where the browser requires one, with one question at a time", () => {
  const shown: ToastRequest[] = recordToasts(
    (toast) => toast,
    (toast) => shown.splice(shown.indexOf(toast), 1),
  );
  const opened = { close: vi.fn() as () => void, location: { href: "about:blank" } } as Window;
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const hand = createBrowserDevice();
  hand.openExternally("https://a.test/x");
  hand.openExternally("discord:app");
  expect(shown.map(({ text }) => text)).toEqual(['Open another app for "discord:"?']);
  open.mockReturnValue(opened);
  shown[0]!.action!.run();
  expect(String(open.mock.lastCall![0])).toBe("discord:app");
  // The opened website must not have access to the app's window.
  expect(opened.opener).toBeNull();
  // Some browsers leave an empty window behind after opening another app.
  expect(opened.close).not.toHaveBeenCalled();
  window.dispatchEvent(new Event("focus"));
  expect(opened.close).toHaveBeenCalledTimes(1);

  // Some browsers open mail links on a website, whose window must stay open.
  const mail = { close: vi.fn() as () => void } as Window;
  Object.defineProperty(mail, "location", {
    get() {
      throw new DOMException("Blocked a frame", "SecurityError");
    },
  });
  open.mockReturnValue(mail);
  hand.openExternally("mailto:mara@a.test");
  for (const { action } of [...shown]) action!.run();
  window.dispatchEvent(new Event("focus"));
  expect(mail.opener).toBeNull();
  expect(mail.close).not.toHaveBeenCalled();
});

test.each([
  ["discord:app", true],
  ["intent://x#Intent;end", true],
  ["javascript:alert(1)", false],
  ["data:text/html,x", false],
  ["file:///etc/passwd", false],
])("checks whether %s may be opened: %s", (url, may) => expect(createBrowserDevice().canOpenUrl(url)).toBe(may));

test("saves one file after a double tap, but saves other content and later requests", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const saved: string[] = [];
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download);
  });
  const { saveFile } = createBrowserDevice();
  const save = (name: string) => saveFile(name, `all of ${name}`, "text/plain");
  await save("friends");
  await save("friends");
  await save("targets");
  vi.advanceTimersByTime(2000);
  await save("targets");
  expect(saved).toEqual(["friends", "targets", "targets"]);
});

test("plays later alerts on an iPhone after a tap has prepared the audio player", () => {
  let isTap = false;
  let isReady = false;
  const playedSounds: unknown[] = [];
  vi.spyOn(HTMLMediaElement.prototype, "load").mockImplementation(() => {
    isReady ||= isTap;
  });
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(async function (this: HTMLMediaElement) {
    if (!isReady) throw new DOMException("This is no tap", "NotAllowedError");
    playedSounds.push(this.src.split("/").at(-1));
  });
  const { playSound: play } = createBrowserDevice();
  play("alerts/tick.wav");
  isTap = true;
  document.body.dispatchEvent(new Event("touchend", { bubbles: true }));
  isTap = false;
  play("alerts/alert1.wav");
  expect(playedSounds).toEqual(["alert1.wav"]);
});

test("removes the focus from text fields, but not from buttons", () => {
  const { closeKeyboard } = createBrowserDevice();
  const [field, button] = ["input", "button"].map((name) => document.body.appendChild(document.createElement(name)));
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
  vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  let isFull = false;
  let grant = () => {};
  vi.stubGlobal("navigator", { userActivation: { isActive: true } });
  Object.defineProperty(document, "fullscreenElement", {
    configurable: true,
    get: () => (isFull ? document.body : null),
  });
  document.documentElement.requestFullscreen = () =>
    new Promise((done) => {
      grant = () => {
        isFull = true;
        done();
      };
    });
  document.exitFullscreen = async () => {
    isFull = false;
  };
  const hand = createBrowserDevice();
  hand.setFullScreen(true, false);
  hand.setFullScreen(false, false);
  grant();
  await vi.waitFor(() => expect(isFull).toBe(false));
  hand.setFullScreen(true, false);
  grant();
  await Promise.resolve();
  expect(isFull).toBe(true);
  vi.unstubAllGlobals();
});

test("keeps newer clipboard content when a late text arrives, and offers to copy that text", async () => {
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
    clipboard = await (await item!.types["text/plain"]!).text();
  };
  vi.stubGlobal("navigator", { clipboard: { write } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const tapRequests = recordToasts((toast) => toast);
  const { copyText: copy } = createBrowserDevice();
  let arrive = (_: string) => {};
  const createLateText = () =>
    new Promise<string>((done) => {
      arrive = done;
    });

  const first = copy(createLateText());
  arrive("receipt");
  await first;
  expect(clipboard).toBe("receipt");
  expect(tapRequests).toEqual([]);

  const second = copy(createLateText());
  await copy("an address");
  arrive("another receipt");
  await vi.waitFor(() => expect(tapRequests).toHaveLength(1));
  expect(clipboard).toBe("an address");
  tapRequests[0]!.action!.run();
  await second;
  expect(clipboard).toBe("another receipt");
});
