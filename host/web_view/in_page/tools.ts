import type { Rect } from "../../../src/platform/picture_wire.ts";
import type { ToldByPage } from "../told_by_page.ts";

export type Tools = ReturnType<typeof tools>;
export type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * What the other scripts here share. All of them run in every document before the page's own, in a world that the page
 * can neither see nor change. They reach it as text, so each uses nothing from outside itself.
 */
export function tools(binding: string) {
  const send = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  const withoutText = ["button", "checkbox", "file", "hidden", "image", "radio", "range", "reset", "submit"];
  const pickers = ["date", "time", "datetime-local", "month", "week", "color"];

  /** Where this document lies in the window that the pictures show. */
  const outermost = () => {
    let at: Window = window;
    let x = 0;
    let y = 0;
    while (at.parent !== at && at.frameElement) {
      const frame = at.frameElement.getBoundingClientRect();
      x += frame.left;
      y += frame.top;
      at = at.parent;
    }
    const { offsetLeft = 0, offsetTop = 0, scale = 1, pageLeft = 0, pageTop = 0 } = at.visualViewport ?? {};
    return { x: x - offsetLeft, y: y - offsetTop, scale, pageLeft, pageTop };
  };
  const isTextField = (element: Element | null): element is TextField =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && !withoutText.includes(element.type) && !pickers.includes(element.type));
  const isTyped = (element: Element | null): element is HTMLElement =>
    isTextField(element) ? !element.disabled : element instanceof HTMLElement && element.isContentEditable;

  return {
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
    scrolled() {
      const { pageLeft, pageTop } = outermost();
      return { scrollX: pageLeft, scrollY: pageTop };
    },
    /** From this document's coordinates to those of the shown box, and back. */
    placeOf(rect: { left: number; top: number; width: number; height: number }): Rect {
      const { x, y, scale } = outermost();
      const [width, height] = [rect.width * scale, rect.height * scale];
      return { x: (rect.left + x) * scale, y: (rect.top + y) * scale, width, height };
    },
    pointAt(x: number, y: number): [x: number, y: number] {
      const at = outermost();
      return [x / at.scale - at.x, y / at.scale - at.y];
    },
    isTextField,
    /** Can be typed into, text that is edited in place included. */
    isTyped,
    isPicker: (element: unknown): element is HTMLInputElement =>
      element instanceof HTMLInputElement && pickers.includes(element.type),
    focused() {
      let element = document.activeElement;
      while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
      return isTyped(element) ? element : null;
    },
  };
}
