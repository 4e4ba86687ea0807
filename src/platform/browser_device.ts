import { showToast } from "../utils/toasts.ts";
import type { ClientDevice } from "./client_device.ts";

/**
 * URL schemes that would run a script in the app or show private content of this device. All other schemes open other
 * programs.
 */
const unsafeProtocolPattern =
  /^(javascript|data|file|blob|filesystem|about|view-source|chrome[\w-]*|moz-extension|resource):$/;

function parseSafeUrl(url: string): URL | undefined {
  const parsedUrl = URL.canParse(url) ? new URL(url) : undefined;
  return parsedUrl && !unsafeProtocolPattern.test(parsedUrl.protocol) ? parsedUrl : undefined;
}

/** Maximum time between the two taps of a double tap. */
const doubleTapMs = 1000;
/** How long the toast of `showToastAskingForTap` is shown. */
const tapRequestToastSeconds = 30;
let closeToastAskingForTap: (() => void) | undefined;
/**
 * Shows a toast with a button, for actions that browsers allow only right after a tap. Replaces an earlier toast of
 * this kind.
 */
function showToastAskingForTap(text: string, button: string, onTap: () => void) {
  closeToastAskingForTap?.();
  closeToastAskingForTap = showToast({ text, seconds: tapRequestToastSeconds, action: { text: button, run: onTap } });
}

const createBlob = (content: string | Uint8Array, type: string) => new Blob([content as BlobPart], { type });

/** Copies the text to the clipboard. Returns false if the browser refuses. */
async function writeToClipboard(text: string | Promise<string>): Promise<boolean> {
  // Uses the clipboard API if there is one. Browsers offer it only over https.
  if (navigator.clipboard) {
    const textBlob = Promise.resolve(text).then((loadedText) => createBlob(loadedText, "text/plain"));
    const clipboardWrite = navigator.clipboard.write([new ClipboardItem({ "text/plain": textBlob })]);
    const isWritten = await clipboardWrite.then(
      () => true,
      () => false,
    );
    if (isWritten) return true;
  }
  return copyWithTextField(typeof text === "string" ? text : await text);
}

/** Copies by means of a hidden text field. This also works without https, but only during a tap. */
function copyWithTextField(text: string): boolean {
  const textField = document.createElement("textarea");
  textField.value = text;
  textField.style.cssText = "position:fixed;opacity:0";
  const previousFocus = document.activeElement;
  // An open dialog keeps the focus inside, so the text field has to be there too.
  (previousFocus?.closest("[role=dialog]") ?? document.body).append(textField);
  textField.select();
  const hasCopied = document.execCommand("copy");
  textField.remove();
  if (previousFocus instanceof HTMLElement) previousFocus.focus({ preventScroll: true });
  return hasCopied;
}

/** Firefox's own method, which also knows whether the user has allowed sounds for this address. */
interface NavigatorWithAutoplayPolicy {
  getAutoplayPolicy?(mediaType: "mediaelement"): "allowed" | "allowed-muted" | "disallowed";
}

/** Whether the user's taps allow sounds. Chromium remembers them after a reload, Firefox doesn't. */
function areSoundsAllowed(): boolean {
  const autoplayPolicy = (navigator as NavigatorWithAutoplayPolicy).getAutoplayPolicy?.("mediaelement");
  return autoplayPolicy === "allowed" || (navigator.userActivation?.hasBeenActive ?? true);
}

/** Gives access to the clipboard, sounds, screen and files of the user's device, as far as the browser allows. */
export function createBrowserDevice(): ClientDevice {
  const audioPlayer = new Audio();
  const getSoundUrl = (asset: string) => `/sounds/alerts/${encodeURIComponent(asset.split("/").at(-1) ?? "")}`;
  /** Whether the browser has played anything in this tab, be it muted. */
  let hasPlayedAnything = false;
  const mutedPlayedController = new AbortController();
  /** Plays a muted sound. Chromium holds back all sounds of a background tab that has never played one in front. */
  const playMutedSound = () => {
    const mutedPlayer = new Audio(getSoundUrl("tick.wav"));
    mutedPlayer.muted = true;
    mutedPlayer.play().then(
      () => {
        hasPlayedAnything = true;
        mutedPlayedController.abort();
      },
      () => undefined,
    );
  };
  playMutedSound();
  window.addEventListener("click", playMutedSound, { capture: true, signal: mutedPlayedController.signal });
  const soundPlayedController = new AbortController();
  /**
   * Loads the audio player during a tap, until a sound has played. Otherwise iPhones would play sounds only during a
   * tap.
   */
  const prepareAudioPlayer = () => {
    if (audioPlayer.paused) audioPlayer.load();
  };
  for (const eventType of ["click", "touchend"]) {
    window.addEventListener(eventType, prepareAudioPlayer, { capture: true, signal: soundPlayedController.signal });
  }
  const darkColorScheme = matchMedia("(prefers-color-scheme: dark)");
  let wakeLock: WakeLockSentinel | undefined;
  let isScreenKeptOn = false;
  let navigationUI: FullscreenNavigationUI = "hide";
  let isFullScreenWanted = false;
  const leaveFullScreen = () => {
    if (document.fullscreenElement) document.exitFullscreen().catch(() => undefined);
  };
  const enterFullScreen = () => {
    document.documentElement
      .requestFullscreen?.({ navigationUI })
      // A slow phone may grant full screen after the user has already switched it off.
      .then(() => isFullScreenWanted || leaveFullScreen())
      .catch(() => undefined);
  };

  let lastSavedContent: string | Uint8Array | undefined;
  const loadedSoundUrls = new Map<string, string>();

  const updateWakeLock = async () => {
    if (!("wakeLock" in navigator)) return false;
    if (isScreenKeptOn && (!wakeLock || wakeLock.released)) wakeLock = await navigator.wakeLock.request("screen");
    // Releases the lock if it is no longer wanted when the browser grants it.
    if (!isScreenKeptOn) await wakeLock?.release();
    return isScreenKeptOn;
  };
  // Requests the lock again when the app is shown, as browsers release it while the app is hidden.
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible" && isScreenKeptOn) updateWakeLock().catch(() => undefined);
  });

  return {
    async copyText(text) {
      if (await writeToClipboard(text)) return;
      const loadedText = await text;
      await new Promise<void>((done, fail) => {
        const rejectCopy = () => fail(new Error("The browser doesn't let the app copy"));
        const copyAgain = () =>
          void writeToClipboard(loadedText).then((isWritten) => (isWritten ? done() : rejectCopy()));
        showToastAskingForTap("Your text is ready", "Copy", copyAgain);
        // Reports an error if the user ignores the toast.
        setTimeout(rejectCopy, tapRequestToastSeconds * 1000);
      });
    },
    async readClipboard() {
      return (await navigator.clipboard?.readText().catch(() => null)) ?? null;
    },
    playSound(asset) {
      const address = getSoundUrl(asset);
      audioPlayer.src = loadedSoundUrls.get(address) ?? address;
      audioPlayer.play().then(
        () => soundPlayedController.abort(),
        () => undefined,
      );
    },
    async preloadSoundsForOffline(assets) {
      const missingUrls = assets.map(getSoundUrl).filter((address) => !loadedSoundUrls.has(address));
      await Promise.all(
        missingUrls.map(async (address) => {
          const reply = await fetch(address);
          if (reply.ok) loadedSoundUrls.set(address, URL.createObjectURL(await reply.blob()));
        }),
      );
    },
    canPlaySound: () => areSoundsAllowed() && (hasPlayedAnything || !document.hidden),
    canVibrate: () => "vibrate" in navigator && navigator.maxTouchPoints > 0,
    vibrate(pattern) {
      // Adds an empty vibration, as the browser's patterns begin with a vibration and the app's with a pause.
      navigator.vibrate?.([0, ...pattern]);
    },
    async keepScreenOn(on) {
      isScreenKeptOn = on;
      return updateWakeLock().catch(() => false);
    },
    isUrlSafeToOpen: (url) => parseSafeUrl(url) !== undefined,
    openUrlExternally(url) {
      const address = parseSafeUrl(url);
      if (!address) return false;
      const isWebPage = /^https?:$/.test(address.protocol);
      const openWindow = () => {
        // Omits "noopener", with which `window.open` wouldn't reveal whether the browser blocked the window.
        const openedWindow = window.open(address, "_blank");
        if (!openedWindow) return false;
        openedWindow.opener = null;
        if (!isWebPage) closeEmptyWindowOnReturnToApp(openedWindow);
        return true;
      };
      // Asks for another tap if needed: browsers don't count a tap on a notification as user input, and some forget a
      // tap within a second.
      if (navigator.userActivation?.isActive === false || !openWindow()) {
        showToastAskingForTap(
          isWebPage ? `Open ${address.host}?` : `Open another app for "${address.protocol}"?`,
          "Open",
          openWindow,
        );
      }
      return true;
    },
    async shareText(text) {
      return openShareDialog({ text });
    },
    async shareFile(name, content, type, text) {
      return openShareDialog({ files: [new File([createBlob(content, type)], name, { type })], text });
    },
    async saveFile(name, content, type) {
      // Ignores the second tap of a double tap.
      if (content === lastSavedContent) return;
      lastSavedContent = content;
      setTimeout(() => {
        lastSavedContent = undefined;
      }, doubleTapMs);
      const downloadLink = document.createElement("a");
      downloadLink.href = URL.createObjectURL(createBlob(content, type));
      downloadLink.download = name;
      downloadLink.click();
      setTimeout(() => URL.revokeObjectURL(downloadLink.href), 60_000);
    },
    pickFiles(accept, several = false) {
      return new Promise((done) => {
        const fileInput = document.createElement("input");
        fileInput.type = "file";
        fileInput.accept = accept;
        fileInput.multiple = several;
        // Adds the file input to the document, as Safari may otherwise discard it together with the chosen files.
        fileInput.hidden = true;
        document.body.append(fileInput);
        fileInput.oncancel = () => {
          fileInput.remove();
          done([]);
        };
        fileInput.onchange = async () => {
          const files = [...(fileInput.files ?? [])];
          fileInput.remove();
          done(
            await Promise.all(files.map(async (f) => ({ name: f.name, bytes: new Uint8Array(await f.arrayBuffer()) }))),
          );
        };
        try {
          fileInput.showPicker();
        } catch {
          showToastAskingForTap("The page asks for a file", "Choose", () => fileInput.click());
        }
      });
    },
    getColorScheme: () => (darkColorScheme.matches ? "dark" : "light"),
    closeKeyboard() {
      // Removes the focus only from text fields. A focused button keeps the focus, for users who navigate with the Tab
      // key.
      const { activeElement: field } = document;
      if (field?.matches("textarea, [contenteditable=true], input:not([type=checkbox])")) (field as HTMLElement).blur();
    },
    async setRotationAllowed(on) {
      const screenOrientation = screen.orientation as ScreenOrientation & { lock?(to: string): Promise<void> };
      // Browsers let only an installed or full-screen app lock the orientation. Elsewhere the call does nothing.
      if (on) screenOrientation?.unlock?.();
      else await screenOrientation?.lock?.("portrait").catch(() => undefined);
    },
    setFullScreenOnPhone(on, keepNavigation) {
      document.removeEventListener("pointerup", enterFullScreen);
      navigationUI = keepNavigation ? "show" : "hide";
      isFullScreenWanted = on;
      if (!on) {
        leaveFullScreen();
        return;
      }
      // Does nothing on a desktop, where the app would cover all other windows.
      if (!matchMedia("(pointer: coarse)").matches) return;
      // Waits for a tap if needed, as browsers allow full screen only after one. A long press counts as a tap when the
      // finger lifts.
      if (navigator.userActivation?.isActive) enterFullScreen();
      else document.addEventListener("pointerup", enterFullScreen, { once: true });
    },
    requestHighRefreshRate: async () => false,
    getRefreshRateInfo: async () => ({ currentRefreshRate: await measureRefreshRate() }),
  };
}

/**
 * Closes the empty window that some browsers leave after opening another app. Waits until the user returns, as the
 * browser may still ask for permission in that window.
 */
function closeEmptyWindowOnReturnToApp(openedWindow: Window) {
  const returnController = new AbortController();
  const closeEmptyWindow = () => {
    if (document.visibilityState === "hidden") return;
    returnController.abort();
    if (isEmptyWindow(openedWindow)) openedWindow.close();
  };
  window.addEventListener("focus", closeEmptyWindow, returnController);
  document.addEventListener("visibilitychange", closeEmptyWindow, returnController);
}

/**
 * Returns whether the opened window is empty. It may also contain a website that handles the link, with a half-written
 * e-mail.
 */
function isEmptyWindow(openedWindow: Window): boolean {
  try {
    return openedWindow.location.href === "about:blank";
  } catch {
    // Counts the window as not empty, as the browser only hides the URL of another website's window.
    return false;
  }
}

/** Opens the system's share dialog. Returns "unavailable" if the browser has none or refuses to open it. */
async function openShareDialog(data: ShareData) {
  if (!navigator.canShare?.(data)) return "unavailable";
  try {
    await navigator.share(data);
    return "success";
  } catch (error) {
    // Returns "unavailable" if the last tap was too long ago, as browsers allow sharing only soon after one.
    return (error as Error).name === "NotAllowedError" ? "unavailable" : "dismissed";
  }
}

/** Measures the display's refresh rate in Hz. */
function measureRefreshRate(): Promise<number> {
  const measuredFrames = 20;
  return new Promise((done) => {
    let firstFrameAt = 0;
    let frameCount = 0;
    const measureFrame = (now: number) => {
      firstFrameAt ||= now;
      if (frameCount++ < measuredFrames) requestAnimationFrame(measureFrame);
      else done(Math.round((measuredFrames * 1000) / (now - firstFrameAt)));
    };
    requestAnimationFrame(measureFrame);
  });
}
