import type { Rect } from "../../../src/platform/picture_wire.ts";
import type { ToldByPage } from "../told_by_page.ts";

export type Tools = ReturnType<typeof tools>;
export type TextField = HTMLInputElement | HTMLTextAreaElement;
interface DrawnText {
  text: string;
  selectionStart: number;
  selectionEnd: number;
  updateSelection(start: number, end: number): void;
}
type Events = WindowEventMap & DocumentEventMap & { "kuvo-open": Event };

/**
 * What the other scripts here share. All of them run in every document before the page's own, in a world that the page
 * can neither see nor change. They reach it as text, so each uses nothing from outside itself.
 */
export function tools(binding: string) {
  const send = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  const withoutText = ["button", "checkbox", "file", "hidden", "image", "radio", "range", "reset", "submit"];
  const pickers = ["date", "time", "datetime-local", "month", "week", "color"];

  /**
   * Returns the node with its own properties. A form hides them behind its fields (`<input name="children">` replaces
   * `form.children`), and a document behind its forms and images. Only for reading: the DOM's functions don't accept it.
   */
  const unshadowed = <T extends Node>(node: T): T => {
    if (!(node instanceof HTMLFormElement || node instanceof Document)) return node;
    return new Proxy(node, {
      get(_, name) {
        const value = Reflect.get(Object.getPrototypeOf(node), name, node);
        return typeof value === "function" ? value.bind(node) : value;
      },
    });
  };

  const page = unshadowed(document);

  const isTextField = (element: Element | null): element is TextField =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && !withoutText.includes(element.type) && !pickers.includes(element.type));
  /** Some editors draw their text by themselves, and the engine writes into this in place of the document. */
  const drawnText = (element: Element | null) =>
    (element && (unshadowed(element) as { editContext?: DrawnText }).editContext) ?? null;
  const isTyped = (element: Element | null): element is HTMLElement => {
    if (isTextField(element)) return !element.disabled;
    return element instanceof HTMLElement && (unshadowed(element).isContentEditable || drawnText(element) !== null);
  };

  // A script that writes its document anew takes all listeners away, but not who watches the document itself.
  const listeners: [string, EventListener, boolean][] = [];
  const works: (() => void)[] = [];
  const workNow = () => {
    for (const work of works) work();
  };
  const listen = <K extends keyof Events>(type: K, listener: (event: Events[K]) => void, capture = true) => {
    listeners.push([type, listener as EventListener, capture]);
    window.addEventListener(type, listener as EventListener, capture);
  };
  listen("DOMContentLoaded", workNow);
  new MutationObserver(() => {
    for (const listener of listeners) window.addEventListener(...listener);
    if (page.readyState !== "loading") workNow();
  }).observe(document, { childList: true });

  /** Insides of components that are closed to every script; the engine lets us in. */
  const closed = new WeakMap<Element, ShadowRoot>();
  const deepest = () => {
    let element = page.activeElement;
    for (;;) {
      const inside = element && (unshadowed(element).shadowRoot ?? closed.get(element))?.activeElement;
      if (!inside) return element;
      element = inside;
    }
  };

  return {
    unshadowed,
    tell: (news: ToldByPage) => send(JSON.stringify(news)),
    /** The same, unless it was the last thing told by this one. */
    teller() {
      let last = "";
      return {
        tell(news: ToldByPage) {
          const text = JSON.stringify(news);
          if (text !== last) send(text);
          last = text;
        },
        forget() {
          last = "";
        },
      };
    },
    listen,
    /** Does it once the document is there, and each time that a script has replaced what it holds. */
    onDocument(work: () => void) {
      works.push(work);
      if (page.readyState !== "loading") work();
    },

    /** From this document's coordinates to those of the box that shows it, and back. */
    placeOf(rect: { left: number; top: number; width: number; height: number }): Rect {
      const { offsetLeft, offsetTop, scale } = window.visualViewport!;
      const [x, y] = [(rect.left - offsetLeft) * scale, (rect.top - offsetTop) * scale];
      return { x, y, width: rect.width * scale, height: rect.height * scale };
    },
    pointAt(x: number, y: number): [x: number, y: number] {
      const { offsetLeft, offsetTop, scale } = window.visualViewport!;
      return [x / scale + offsetLeft, y / scale + offsetTop];
    },

    isTextField,
    /** Can be typed into, text that is edited in place included. */
    isTyped,
    drawnText,
    isPicker: (element: unknown): element is HTMLInputElement =>
      element instanceof HTMLInputElement && pickers.includes(element.type),
    closed,
    /** What has the focus, also inside components. */
    deepest,
    focused() {
      const element = deepest();
      return isTyped(element) ? element : null;
    },
  };
}
