import type { Rect } from "../../../src/platform/live_view_protocol.ts";
import type { PageScriptMessage } from "../page_script_messages.ts";

export type HostPageScriptHelpers = ReturnType<typeof createHostPageScriptHelpers>;
export type InputOrTextArea = HTMLInputElement | HTMLTextAreaElement;
interface EditContextLike {
  text: string;
  selectionStart: number;
  selectionEnd: number;
  updateSelection(start: number, end: number): void;
}
type DomEventMap = WindowEventMap & DocumentEventMap & { "kuvo-open": Event };

/**
 * Functions that the page scripts share. All page scripts of the host run in every document before the web page's own
 * scripts, in an isolated world that the web page can't access. They are passed as text, so each can use nothing from
 * outside itself.
 */
export function createHostPageScriptHelpers(bindingName: string) {
  const sendText = (globalThis as unknown as Record<string, (text: string) => void>)[bindingName]!;
  const nonTextTypes = ["button", "checkbox", "file", "hidden", "image", "radio", "range", "reset", "submit"];
  const pickerTypes = ["date", "time", "datetime-local", "month", "week", "color"];

  /**
   * Undoes DOM clobbering: returns the node with its own properties. A form hides them behind its fields (`<input
   * name="children">` replaces `form.children`), and a document behind its forms and images. Only for reading: the
   * DOM's functions don't accept the result.
   */
  const unclobber = <T extends Node>(node: T): T => {
    if (!(node instanceof HTMLFormElement || node instanceof Document)) return node;
    return new Proxy(node, {
      get(_, name) {
        const value = Reflect.get(Object.getPrototypeOf(node), name, node);
        return typeof value === "function" ? value.bind(node) : value;
      },
    });
  };

  const page = unclobber(document);

  const isTextField = (element: Element | null): element is InputOrTextArea =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement &&
      !nonTextTypes.includes(element.type) &&
      !pickerTypes.includes(element.type));
  /**
   * Returns the element's `EditContext`: the object that receives typed text in editors that draw their text
   * themselves. Null: the element has none.
   */
  const getEditContext = (element: Element | null) =>
    (element && (unclobber(element) as { editContext?: EditContextLike }).editContext) ?? null;
  const isEditable = (element: Element | null): element is HTMLElement => {
    if (isTextField(element)) return !element.disabled;
    return element instanceof HTMLElement && (unclobber(element).isContentEditable || getEditContext(element) !== null);
  };

  // Adds all listeners again when a script rewrites the whole document, which removes them. Observers of the document
  // itself stay.
  const listeners: [string, EventListener, boolean][] = [];
  const documentCallbacks: (() => void)[] = [];
  const runDocumentCallbacks = () => {
    for (const work of documentCallbacks) work();
  };
  const listen = <K extends keyof DomEventMap>(type: K, listener: (event: DomEventMap[K]) => void, capture = true) => {
    listeners.push([type, listener as EventListener, capture]);
    window.addEventListener(type, listener as EventListener, capture);
  };
  listen("DOMContentLoaded", runDocumentCallbacks);
  new MutationObserver(() => {
    for (const listener of listeners) window.addEventListener(...listener);
    if (page.readyState !== "loading") runDocumentCallbacks();
  }).observe(document, { childList: true });

  /** Closed shadow roots by their elements. The engine has given our scripts access to them. */
  const closedShadowRoots = new WeakMap<Element, ShadowRoot>();
  const getActiveElement = () => {
    let element = page.activeElement;
    for (;;) {
      const innerElement = element && (unclobber(element).shadowRoot ?? closedShadowRoots.get(element))?.activeElement;
      if (!innerElement) return element;
      element = innerElement;
    }
  };

  return {
    unclobber,
    sendMessage: (message: PageScriptMessage) => sendText(JSON.stringify(message)),
    /** Creates an object that sends a message to the host only if the message differs from its last one. */
    createReporter() {
      let lastText = "";
      return {
        sendIfChanged(message: PageScriptMessage) {
          const text = JSON.stringify(message);
          if (text !== lastText) sendText(text);
          lastText = text;
        },
        forgetLastMessage() {
          lastText = "";
        },
      };
    },
    listen,
    /** Runs a function when the document exists, and again each time that a script has replaced its content. */
    onDocumentReady(work: () => void) {
      documentCallbacks.push(work);
      if (page.readyState !== "loading") work();
    },

    /** Converts a rectangle from this document's coordinates to those of the box that shows the document. */
    toBoxRect(rect: { left: number; top: number; width: number; height: number }): Rect {
      const { offsetLeft, offsetTop, scale } = window.visualViewport!;
      const [x, y] = [(rect.left - offsetLeft) * scale, (rect.top - offsetTop) * scale];
      return { x, y, width: rect.width * scale, height: rect.height * scale };
    },
    /** Converts a point from the coordinates of the box that shows this document to those of the document. */
    toDocumentPoint(x: number, y: number): [x: number, y: number] {
      const { offsetLeft, offsetTop, scale } = window.visualViewport!;
      return [x / scale + offsetLeft, y / scale + offsetTop];
    },

    isTextField,
    /** Whether the user can type into the element, also if it is an editable part of the page. */
    isEditable,
    getEditContext,
    isPicker: (element: unknown): element is HTMLInputElement =>
      element instanceof HTMLInputElement && pickerTypes.includes(element.type),
    closedShadowRoots,
    /** Returns the element that has the focus, also inside shadow roots. */
    getActiveElement,
    getFocusedField() {
      const element = getActiveElement();
      return isEditable(element) ? element : null;
    },
  };
}
