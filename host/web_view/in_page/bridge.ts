/**
 * Connects web pages to the app: provides the object for calls of handlers, and replaces browser functions that don't
 * work here. Runs in the page's own world, before all other scripts. It is passed as text, so it can use nothing from
 * outside itself.
 */
export function installBridgeAndReplaceApis(
  names: { binding: string; settleFunction: string; object: string; readyEvent: string },
  extraLengthCountedPerBridgeCall: number,
) {
  const pageGlobals = window as unknown as Record<string, unknown>;
  const sendToHost = pageGlobals[names.binding] as ((text: string) => void) | undefined;
  if (!sendToHost) return;
  delete pageGlobals[names.binding];
  // Keeps the original functions, as the web page may replace them later.
  const { stringify } = JSON;
  const { apply } = Reflect;
  const getIsActive = Object.getOwnPropertyDescriptor(UserActivation.prototype, "isActive")?.get as () => boolean;
  const { userActivation } = navigator;
  const pendingCalls = new Map<number, { done(value: unknown): void; fail(error: Error): void; size: number }>();
  let lastCallId = 0;
  /**
   * Size of all unanswered calls in characters, limited because the host has to hold them. A single call may exceed the
   * limit.
   */
  let pendingCallsSize = 0;
  const maxPendingCallsSize = 8_000_000;

  const bridgeObject = Object.freeze({
    ready: true,
    callHandler: (name: string, ...args: unknown[]) =>
      new Promise((done, fail) => {
        const id = ++lastCallId;
        const text = stringify({ id, name: String(name), args });
        const size = text.length + extraLengthCountedPerBridgeCall;
        if (pendingCallsSize > 0 && pendingCallsSize + size > maxPendingCallsSize)
          throw new Error("Too many open calls: wait for their results");
        pendingCallsSize += size;
        pendingCalls.set(id, { done, fail, size });
        sendToHost(text);
      }),
  });
  Object.defineProperty(window, names.object, { value: bridgeObject, enumerable: true });
  Object.defineProperty(window, names.settleFunction, {
    value: (id: number, hasSucceeded: boolean, value: unknown) => {
      const pendingCall = pendingCalls.get(id);
      pendingCalls.delete(id);
      pendingCallsSize -= pendingCall?.size ?? 0;
      if (hasSucceeded) pendingCall?.done(value);
      else pendingCall?.fail(new Error(String(value)));
    },
  });
  const reportReady = () => window.dispatchEvent(new Event(names.readyEvent));
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", reportReady, { once: true });
  else reportReady();

  // Allows web pages to close their tab. The engine would close only windows that a script has opened.
  if (window === top) window.close = () => sendToHost(stringify({ close: true }));

  // Limits windows that open without a tap to one in five seconds. The engine blocks the page and its other windows
  // while it creates a window.
  const { open } = window;
  const minOpenIntervalMs = 5000;
  const openWindowNames = new Set(["_self", "_parent", "_top"]);
  let lastOpenedAt = -minOpenIntervalMs;
  window.open = (url, name = "_blank", features) => {
    const isNewWithoutTap = !openWindowNames.has(name) && !apply(getIsActive, userActivation, []);
    if (isNewWithoutTap && performance.now() - lastOpenedAt < minOpenIntervalMs) return null;
    const openedWindow = apply(open, window, [url, name, features]);
    if (isNewWithoutTap) lastOpenedAt = performance.now();
    if (name !== "" && name !== "_blank") openWindowNames.add(name);
    return openedWindow;
  };

  // Replaces the clipboard functions, as the engine's clipboard isn't the one on the user's device.
  const clipboard = navigator.clipboard as Clipboard | undefined;
  if (clipboard) {
    const throwNotAllowed = (why: string): never => {
      throw new DOMException(why, "NotAllowedError");
    };
    const copyText = (text: string) => {
      if (!apply(getIsActive, userActivation, [])) throwNotAllowed("Only at a tap or a key");
      sendToHost(stringify({ copied: text }));
    };
    clipboard.writeText = async (text) => copyText(String(text));
    clipboard.write = async (items) => {
      for (const item of items) {
        if (item.types.includes("text/plain")) return copyText(await (await item.getType("text/plain")).text());
      }
      // Fails for images, as the page would otherwise report a successful copy.
      throwNotAllowed("Only text can be copied");
    };
    // Fails at once, as the engine would ask for permission in a dialog that nobody sees.
    clipboard.readText = clipboard.read = async () => throwNotAllowed("Only the player can paste");
  }

  // Removes functions that open dialogs which nobody could see or leave. Web pages that check for them use an
  // alternative.
  const removedFunctions = [
    "PublicKeyCredential",
    "showOpenFilePicker",
    "showSaveFilePicker",
    "showDirectoryPicker",
    "EyeDropper",
  ];
  for (const name of removedFunctions) Reflect.deleteProperty(window, name);
  for (const name of ["share", "canShare"]) Reflect.deleteProperty(Navigator.prototype, name);
  Reflect.deleteProperty(Element.prototype, "requestPointerLock");

  // Lets the app open lists and pickers, as the engine draws them outside the page, where no picture shows them.
  for (const { prototype } of [HTMLInputElement, HTMLSelectElement]) {
    const originalShowPicker = prototype.showPicker;
    prototype.showPicker = function (this: HTMLInputElement & HTMLSelectElement) {
      const event = new CustomEvent("kuvo-open", { bubbles: true, composed: true, cancelable: true });
      if (this.dispatchEvent(event)) originalShowPicker.call(this);
    };
  }
}
