/**
 * Runs in every document before all other scripts, in the page's own world. It reaches the page as text, so it uses
 * nothing from outside itself.
 */
export function bridge(
  names: { binding: string; settle: string; object: string; readyEvent: string },
  callCosts: number,
) {
  const page = window as unknown as Record<string, unknown>;
  const send = page[names.binding] as ((text: string) => void) | undefined;
  if (!send) return;
  delete page[names.binding];
  // A page may replace what it likes later.
  const { stringify } = JSON;
  const { apply } = Reflect;
  const isActive = Object.getOwnPropertyDescriptor(UserActivation.prototype, "isActive")?.get as () => boolean;
  const { userActivation } = navigator;
  const calls = new Map<number, { done(value: unknown): void; fail(error: Error): void; size: number }>();
  let count = 0;
  /** Letters in all that is unanswered; the host would have to keep them. One large call may always go. */
  let waiting = 0;
  const most = 8_000_000;

  const object = Object.freeze({
    ready: true,
    callHandler: (name: string, ...args: unknown[]) =>
      new Promise((done, fail) => {
        const id = ++count;
        const text = stringify({ id, name: String(name), args });
        const size = text.length + callCosts;
        if (waiting > 0 && waiting + size > most) throw new Error("Too much at once: wait for the answers");
        waiting += size;
        calls.set(id, { done, fail, size });
        send(text);
      }),
  });
  Object.defineProperty(window, names.object, { value: object, enumerable: true });
  Object.defineProperty(window, names.settle, {
    value: (id: number, isDone: boolean, value: unknown) => {
      const call = calls.get(id);
      calls.delete(id);
      waiting -= call?.size ?? 0;
      if (isDone) call?.done(value);
      else call?.fail(new Error(String(value)));
    },
  });
  const tellReady = () => window.dispatchEvent(new Event(names.readyEvent));
  if (document.readyState === "loading") document.addEventListener("DOMContentLoaded", tellReady, { once: true });
  else tellReady();

  // The engine closes only windows that a script opened; to a player each tab is one that a page may close.
  if (window === top) window.close = () => send(stringify({ close: true }));

  // The page stands still while the engine makes a window, and with it those that it opened before. Without a tap the
  // player is asked about one at a time anyway.
  const { open } = window;
  const openEveryMs = 5000;
  const known = new Set(["_self", "_parent", "_top"]);
  let openedAt = -openEveryMs;
  window.open = (url, name = "_blank", features) => {
    const isUnasked = !known.has(name) && !apply(isActive, userActivation, []);
    if (isUnasked && performance.now() - openedAt < openEveryMs) return null;
    const opened = apply(open, window, [url, name, features]);
    if (isUnasked) openedAt = performance.now();
    if (name !== "" && name !== "_blank") known.add(name);
    return opened;
  };

  // There is no clipboard here that the player could paste from.
  const clipboard = navigator.clipboard as Clipboard | undefined;
  if (clipboard) {
    const refuse = (why: string): never => {
      throw new DOMException(why, "NotAllowedError");
    };
    const copy = (text: string) => {
      if (!apply(isActive, userActivation, [])) refuse("Only at a tap or a key");
      send(stringify({ copied: text }));
    };
    clipboard.writeText = async (text) => copy(String(text));
    clipboard.write = async (items) => {
      for (const item of items) {
        if (item.types.includes("text/plain")) return copy(await (await item.getType("text/plain")).text());
      }
      // The page would else say that it has copied its picture.
      refuse("Only text can be copied");
    };
    // The engine would ask for leave where nobody sees it.
    clipboard.readText = clipboard.read = async () => refuse("Only the player can paste");
  }

  // Nobody could answer, or leave it again. Pages that look for them first go another way.
  const unseen = [
    "PublicKeyCredential",
    "showOpenFilePicker",
    "showSaveFilePicker",
    "showDirectoryPicker",
    "EyeDropper",
  ];
  for (const name of unseen) Reflect.deleteProperty(window, name);
  for (const name of ["share", "canShare"]) Reflect.deleteProperty(Navigator.prototype, name);
  Reflect.deleteProperty(Element.prototype, "requestPointerLock");

  // What these open is drawn outside the page, where no picture shows it.
  for (const { prototype } of [HTMLInputElement, HTMLSelectElement]) {
    const original = prototype.showPicker;
    prototype.showPicker = function (this: HTMLInputElement & HTMLSelectElement) {
      const event = new CustomEvent("kuvo-open", { bubbles: true, composed: true, cancelable: true });
      if (this.dispatchEvent(event)) original.call(this);
    };
  }
}
