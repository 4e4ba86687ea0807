import { showToast } from "../utils/toasts.ts";
import type { Hand } from "./hand.ts";

/** Would run as a script of this app's, or show what only this device may read. Everything else is for other programs. */
const unsafe = /^(javascript|data|file|blob|filesystem|about|view-source|chrome[\w-]*|moz-extension|resource):$/;

function addressOf(url: string): URL | undefined {
  const parsed = URL.canParse(url) ? new URL(url) : undefined;
  return parsed && !unsafe.test(parsed.protocol) ? parsed : undefined;
}

const doubleTapMs = 1000;
const questionSeconds = 30;
let hideQuestion: (() => void) | undefined;
/** Some things a browser does only right after a tap on this very page. Only the newest question stands. */
function askForTap(text: string, button: string, run: () => void) {
  hideQuestion?.();
  hideQuestion = showToast({ text, seconds: questionSeconds, action: { text: button, run } });
}

const blobOf = (content: string | Uint8Array, type: string) => new Blob([content as BlobPart], { type });

/** Writes it to the clipboard, if the browser lets us now, and the player wants nothing newer there by then. */
async function write(text: string | Promise<string>, isNewest = () => true): Promise<boolean> {
  // Without https there is none.
  if (navigator.clipboard) {
    const blob = Promise.resolve(text).then((known) => {
      if (!isNewest()) throw new Error("Something else was copied since");
      return blobOf(known, "text/plain");
    });
    const written = navigator.clipboard.write([new ClipboardItem({ "text/plain": blob })]);
    const isWritten = await written.then(
      () => true,
      () => false,
    );
    if (isWritten) return true;
  }
  const known = typeof text === "string" ? text : await text;
  return isNewest() && copyByField(known);
}

/** The old way, which works within a tap. */
function copyByField(text: string): boolean {
  const field = document.createElement("textarea");
  field.value = text;
  field.style.cssText = "position:fixed;opacity:0";
  // Inside an open dialog the focus can't leave it.
  (document.activeElement?.closest("[role=dialog]") ?? document.body).append(field);
  field.select();
  const copied = document.execCommand("copy");
  field.remove();
  return copied;
}

/** The device in the player's hand, as far as a browser lets a page use it. */
export function createBrowserHand(): Hand {
  const player = new Audio();
  const wasHeard = new AbortController();
  /** An iPhone lets a player sound without a tap only once it was loaded or played within one. */
  const makeReady = () => {
    if (player.paused) player.load();
  };
  for (const tap of ["click", "touchend"]) {
    window.addEventListener(tap, makeReady, { capture: true, signal: wasHeard.signal });
  }
  const dark = matchMedia("(prefers-color-scheme: dark)");
  let lock: WakeLockSentinel | undefined;
  let wanted = false;
  let navigationUI: FullscreenNavigationUI = "hide";
  let isToFill = false;
  const emptyScreen = () => {
    if (document.fullscreenElement) document.exitFullscreen().catch(() => undefined);
  };
  const fill = () => {
    document.documentElement
      .requestFullscreen?.({ navigationUI })
      // A phone takes its time: the player may have left meanwhile.
      .then(() => isToFill || emptyScreen())
      .catch(() => undefined);
  };

  /** How often the player may have copied something, also elsewhere. */
  let copies = 0;
  const count = () => {
    copies++;
  };
  for (const type of ["copy", "cut"]) document.addEventListener(type, count, { capture: true });
  window.addEventListener("blur", count);

  let justSaved: string | Uint8Array | undefined;
  const sounds = new Map<string, string>();
  const addressOfSound = (asset: string) => `/sounds/alerts/${encodeURIComponent(asset.split("/").at(-1) ?? "")}`;

  const holdScreen = async () => {
    if (!("wakeLock" in navigator)) return false;
    if (wanted && (!lock || lock.released)) lock = await navigator.wakeLock.request("screen");
    // It may no longer be wanted when the browser grants it.
    if (!wanted) await lock?.release();
    return wanted;
  };
  // Browsers take the lock away from hidden pages.
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible" && wanted) holdScreen().catch(() => undefined);
  });

  return {
    async copy(text) {
      const before = ++copies;
      const isNewest = () => copies === before;
      if (await write(text, isNewest)) return;
      const isLate = !isNewest();
      const known = await text;
      await new Promise<void>((done, fail) => {
        const refuse = () => fail(new Error("The browser doesn't let the app copy"));
        const run = () => void write(known).then((isWritten) => (isWritten ? done() : refuse()));
        const kept = isLate ? ". What you copied since is still there." : "";
        askForTap(`Your text is ready${kept}`, "Copy", run);
        // Whoever keeps what they have needn't hear of it again.
        if (!isLate) setTimeout(refuse, questionSeconds * 1000);
      });
    },
    async paste() {
      return (await navigator.clipboard?.readText().catch(() => null)) ?? null;
    },
    play(asset) {
      const address = addressOfSound(asset);
      player.src = sounds.get(address) ?? address;
      player.play().then(
        () => wasHeard.abort(),
        () => undefined,
      );
    },
    async keepSounds(assets) {
      const missing = assets.map(addressOfSound).filter((address) => !sounds.has(address));
      await Promise.all(
        missing.map(async (address) => {
          const reply = await fetch(address);
          if (reply.ok) sounds.set(address, URL.createObjectURL(await reply.blob()));
        }),
      );
    },
    soundAllowed: () => navigator.userActivation?.hasBeenActive ?? true,
    canVibrate: () => "vibrate" in navigator && navigator.maxTouchPoints > 0,
    vibrate(pattern) {
      // The app's patterns begin with a wait, the browser's with a vibration.
      navigator.vibrate?.([0, ...pattern]);
    },
    async holdScreen(on) {
      wanted = on;
      return holdScreen().catch(() => false);
    },
    canOpen: (url) => addressOf(url) !== undefined,
    openOutside(url) {
      const address = addressOf(url);
      if (!address) return false;
      const isPage = /^https?:$/.test(address.protocol);
      const open = () => {
        // With "noopener" nobody would learn whether it was blocked.
        const opened = window.open(address, "_blank");
        if (!opened) return false;
        opened.opener = null;
        if (!isPage) closeOnReturn(opened);
        return true;
      };
      // A tap on a notification doesn't count, and some browsers forget one within a second.
      if (navigator.userActivation?.isActive === false || !open()) {
        askForTap(isPage ? `Open ${address.host}?` : `Open another app for "${address.protocol}"?`, "Open", open);
      }
      return true;
    },
    async shareText(text) {
      return share({ text });
    },
    async shareFile(name, content, type, text) {
      return share({ files: [new File([blobOf(content, type)], name, { type })], text });
    },
    async saveFile(name, content, type) {
      // Whoever taps twice wants one file.
      if (content === justSaved) return;
      justSaved = content;
      setTimeout(() => {
        justSaved = undefined;
      }, doubleTapMs);
      const link = document.createElement("a");
      link.href = URL.createObjectURL(blobOf(content, type));
      link.download = name;
      link.click();
      setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
    },
    pickFiles(accept, several = false) {
      return new Promise((done) => {
        const input = document.createElement("input");
        input.type = "file";
        input.accept = accept;
        input.multiple = several;
        // Safari may forget a field that stands nowhere, and with it what the player chooses.
        input.hidden = true;
        document.body.append(input);
        input.oncancel = () => {
          input.remove();
          done([]);
        };
        input.onchange = async () => {
          const files = [...(input.files ?? [])];
          input.remove();
          done(
            await Promise.all(files.map(async (f) => ({ name: f.name, bytes: new Uint8Array(await f.arrayBuffer()) }))),
          );
        };
        try {
          input.showPicker();
        } catch {
          askForTap("The page asks for a file", "Choose", () => input.click());
        }
      });
    },
    brightness: () => (dark.matches ? "dark" : "light"),
    closeKeyboard() {
      // Whoever is at a button has none, and goes on from there.
      const { activeElement: field } = document;
      if (field?.matches("textarea, [contenteditable=true], input:not([type=checkbox])")) (field as HTMLElement).blur();
    },
    async allowRotation(on) {
      const orientation = screen.orientation as ScreenOrientation & { lock?(to: string): Promise<void> };
      // Only an installed or full-screen app may lock; elsewhere the browser decides, and nothing is claimed.
      if (on) orientation?.unlock?.();
      else await orientation?.lock?.("portrait").catch(() => undefined);
    },
    fillScreen(on, keepNavigation) {
      document.removeEventListener("pointerup", fill);
      navigationUI = keepNavigation ? "show" : "hide";
      isToFill = on;
      if (!on) {
        emptyScreen();
        return;
      }
      // On a desktop it would take the whole screen.
      if (!matchMedia("(pointer: coarse)").matches) return;
      // Browsers allow it only after a tap; a long press is one when the finger lifts.
      if (navigator.userActivation?.isActive) fill();
      else document.addEventListener("pointerup", fill, { once: true });
    },
    requestHighRefreshRate: async () => false,
    refreshRateInfo: async () => ({ currentRefreshRate: await measureRefreshRate() }),
  };
}

/** A link to another app leaves its window empty in some browsers. That app may still be asking in it. */
function closeOnReturn(opened: Window) {
  const returned = new AbortController();
  const close = () => {
    if (document.visibilityState === "hidden") return;
    returned.abort();
    if (isEmpty(opened)) opened.close();
  };
  window.addEventListener("focus", close, returned);
  document.addEventListener("visibilitychange", close, returned);
}

/** A website may be the player's app for such links, with a mail half written in that window. */
function isEmpty(opened: Window): boolean {
  try {
    return opened.location.href === "about:blank";
  } catch {
    // Another site's window doesn't tell.
    return false;
  }
}

async function share(data: ShareData) {
  if (!navigator.canShare?.(data)) return "unavailable";
  try {
    await navigator.share(data);
    return "success";
  } catch (error) {
    // Browsers let a page share only soon after a tap.
    return (error as Error).name === "NotAllowedError" ? "unavailable" : "dismissed";
  }
}

/** Pictures a second, from the time that some of them take. */
function measureRefreshRate(): Promise<number> {
  const frames = 20;
  return new Promise((done) => {
    let first = 0;
    let count = 0;
    const next = (now: number) => {
      first ||= now;
      if (count++ < frames) requestAnimationFrame(next);
      else done(Math.round((frames * 1000) / (now - first)));
    };
    requestAnimationFrame(next);
  });
}
