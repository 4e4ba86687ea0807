/*
 * Checks what the object made by `createBrowserHand` asks of the browser, with the browser's own
 * functions replaced by ones that note their calls or wait for the test. Local flags such as
 * `isTap` and `isFull` decide how the browser answers. Questions to the player are caught as toast
 * requests, whose actions the test runs in place of a tap.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { hearToasts } from "../utils/testing.ts";
import type { ToastRequest } from "../utils/toasts.ts";
import { createBrowserHand } from "./browser_hand.ts";

// Puts back spied functions such as `window.open`, but not stubbed globals or the clock, which the
// tests reset themselves.
afterEach(() => {
  vi.restoreAllMocks();
});

test("what the browser only does after a tap waits for one, and one question stands at a time", () => {
  // Closing a toast removes it from this list, so the list holds just the questions that still
  // stand.
  const shown: ToastRequest[] = hearToasts(
    (toast) => toast,
    (toast) => shown.splice(shown.indexOf(toast), 1),
  );
  const opened = { close: vi.fn() as () => void, location: { href: "about:blank" } } as Window;
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const hand = createBrowserHand();
  hand.openOutside("https://a.test/x");
  // Asking again first hides the earlier question, so the one about the website is gone by the
  // next line.
  hand.openOutside("discord:app");
  expect(shown.map(({ text }) => text)).toEqual(['Open another app for "discord:"?']);
  open.mockReturnValue(opened);
  shown[0]!.action!.run();
  expect(String(open.mock.lastCall![0])).toBe("discord:app");
  // The other page must not reach this one.
  expect(opened.opener).toBeNull();
  // Some browsers leave an empty window behind the other app.
  expect(opened.close).not.toHaveBeenCalled();
  // Returning to the app triggers the check for an empty window. The listeners go with it, so a
  // later focus doesn't close the window twice.
  window.dispatchEvent(new Event("focus"));
  expect(opened.close).toHaveBeenCalledTimes(1);

  // Others write mails on a website: its window stays.
  const mail = { close: vi.fn() as () => void } as Window;
  Object.defineProperty(mail, "location", {
    get() {
      throw new DOMException("Blocked a frame", "SecurityError");
    },
  });
  open.mockReturnValue(mail);
  hand.openOutside("mailto:mara@a.test");
  // Runs whatever questions are left, in case the mail link had to ask first. If it opened
  // directly, the older question just opens the same window again.
  for (const { action } of [...shown]) action!.run();
  window.dispatchEvent(new Event("focus"));
  expect(mail.opener).toBeNull();
  expect(mail.close).not.toHaveBeenCalled();
});

// The decision rests on the parsed scheme alone: `javascript:`, `data:` and `file:` are on the
// refused list, `discord:` and `intent:` are not.
test.each([
  ["discord:app", true],
  ["intent://x#Intent;end", true],
  ["javascript:alert(1)", false],
  ["data:text/html,x", false],
  ["file:///etc/passwd", false],
])("%s may be opened: %s", (url, may) => expect(createBrowserHand().canOpen(url)).toBe(may));

test("a double tap saves one file; other contents, and the same later on, are another", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const saved: string[] = [];
  // A plain function rather than an arrow, as `this` has to be the link whose file name is noted.
  vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download);
  });
  const { saveFile } = createBrowserHand();
  const save = (name: string) => saveFile(name, `all of ${name}`, "text/plain");
  await save("friends");
  await save("friends");
  await save("targets");
  // The content is forgotten after 1000 ms, so this leap of 2000 ms makes the same "targets" a new
  // request.
  vi.advanceTimersByTime(2000);
  await save("targets");
  expect(saved).toEqual(["friends", "targets", "targets"]);
});

test("where only a player that a tap has made ready may sound later, as on an iPhone, alerts are heard", () => {
  let isTap = false;
  let isReady = false;
  const heard: unknown[] = [];
  vi.spyOn(HTMLMediaElement.prototype, "load").mockImplementation(() => {
    // Stays true once a load has happened within a tap, as the later alert comes when `isTap` is
    // false again.
    isReady ||= isTap;
  });
  vi.spyOn(HTMLMediaElement.prototype, "play").mockImplementation(async function (this: HTMLMediaElement) {
    if (!isReady) throw new DOMException("This is no tap", "NotAllowedError");
    heard.push(this.src.split("/").at(-1));
  });
  const { play } = createBrowserHand();
  // Comes too early and is refused, without an error for the caller. As nothing was heard, the tap
  // listeners remain and can load the player.
  play("alerts/tick.wav");
  isTap = true;
  document.body.dispatchEvent(new Event("touchend", { bubbles: true }));
  isTap = false;
  play("alerts/alert1.wav");
  // Needs no wait, as the replaced `play` notes the sound before it returns its promise.
  expect(heard).toEqual(["alert1.wav"]);
});

test("closing the keyboard leaves a field, and nobody's place among the buttons", () => {
  const { closeKeyboard } = createBrowserHand();
  const [field, button] = ["input", "button"].map((name) => document.body.appendChild(document.createElement(name)));
  for (const element of [field!, button!]) {
    element.focus();
    // Blurs the field in the first round and must leave the button alone in the second.
    closeKeyboard();
  }
  expect(document.activeElement).toBe(button);
  field!.focus();
  closeKeyboard();
  expect(document.activeElement).toBe(document.body);
});

test("a phone that is slow to give the app its whole screen takes it back if the player has left full screen by then", async () => {
  vi.spyOn(window, "matchMedia").mockReturnValue({ matches: true } as MediaQueryList);
  let isFull = false;
  let grant = () => {};
  vi.stubGlobal("navigator", { userActivation: { isActive: true } });
  Object.defineProperty(document, "fullscreenElement", {
    configurable: true,
    get: () => (isFull ? document.body : null),
  });
  // Hands the moment of consent to the test: the screen counts as full only when `grant` is
  // called, however long ago it was requested.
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
  const hand = createBrowserHand();
  hand.fillScreen(true, false);
  // Comes before the grant, so there is no full screen to leave yet. Only the check after the
  // grant can undo it.
  hand.fillScreen(false, false);
  grant();
  await vi.waitFor(() => expect(isFull).toBe(false));
  hand.fillScreen(true, false);
  grant();
  // Gives that same check its turn, so the last line shows that a screen still wanted is kept.
  await Promise.resolve();
  expect(isFull).toBe(true);
  vi.unstubAllGlobals();
});

test("a text that comes late leaves what the player has copied since, and is a tap away", async () => {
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
    // If the text's promise fails, this line throws and the clipboard keeps what it had. That is
    // how an outdated text is held back.
    clipboard = await (await item!.types["text/plain"]!).text();
  };
  vi.stubGlobal("navigator", { clipboard: { write } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const asked = hearToasts((toast) => toast);
  const { copy } = createBrowserHand();
  let arrive = (_: string) => {};
  // Each call points `arrive` at its own new promise, so `arrive` always answers the latest call
  // of `late`.
  const late = () =>
    new Promise<string>((done) => {
      arrive = done;
    });

  const first = copy(late());
  arrive("receipt");
  await first;
  expect(clipboard).toBe("receipt");
  expect(asked).toEqual([]);

  const second = copy(late());
  // Raises the count of copies, so the pending text is no longer the newest. It is a plain string
  // and leaves `arrive` as it was.
  await copy("an address");
  arrive("another receipt");
  // The outdated copy fails without trying the text field, and asks instead of overwriting the
  // address.
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(clipboard).toBe("an address");
  // The tap makes this text the wanted one, so it is now written without comparing the count.
  asked[0]!.action!.run();
  await second;
  expect(clipboard).toBe("another receipt");
});
