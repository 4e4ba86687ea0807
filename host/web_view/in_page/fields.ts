import type { Field, FieldKind, FocusedField } from "../../../src/platform/picture_wire.ts";
import type { InPage } from "../told_by_page.ts";
import type { Tools } from "./tools.ts";

/** Where text can be typed, and the field that has the focus. */
export function fields(
  tools: Tools,
  tellSelection: () => void,
): Pick<InPage, "tellAll" | "setCaret" | "blur" | "pastes"> {
  const { placeOf, isTyped, isTextField, focused } = tools;
  const kindOf = (element: HTMLElement): FieldKind => ({
    type: isTextField(element) ? element.type : "content",
    inputMode: element.inputMode,
    enterHint: element.enterKeyHint,
    autocapitalize: element.autocapitalize,
  });
  const isFixed = (element: Element) => {
    for (let at: Element | null = element; at; at = at.parentElement) {
      if (getComputedStyle(at).position === "fixed") return true;
    }
    return false;
  };

  const places = tools.teller();
  const tellFields = () => {
    if (document.visibilityState !== "visible") return;
    const found: Field[] = [];
    for (const element of document.querySelectorAll(
      "input, textarea, [contenteditable]:not([contenteditable=false])",
    )) {
      if (found.length === 200) break;
      if (!isTyped(element)) continue;
      const rect = element.getBoundingClientRect();
      // The page may be scrolled by some screens before it is measured again.
      const isNear = rect.bottom > -2 * innerHeight && rect.top < 3 * innerHeight;
      if (!isNear || rect.width < 4 || rect.height < 4 || !element.checkVisibility({ visibilityProperty: true }))
        continue;
      found.push({ ...placeOf(rect), ...kindOf(element), fixed: isFixed(element) });
    }
    places.tell({ is: "fields", ...tools.scrolled(), fields: found });
  };
  let isLooking = false;
  const lookSoon = () => {
    if (isLooking) return;
    isLooking = true;
    setTimeout(() => {
      isLooking = false;
      tellFields();
    }, 200);
  };
  for (const event of ["load", "scroll", "resize", "click", "transitionend", "focusin"]) {
    window.addEventListener(event, lookSoon, { capture: true, passive: true });
  }
  document.addEventListener("visibilitychange", lookSoon);
  // Zooming in by pinching is no event of the window.
  for (const event of ["resize", "scroll"]) window.visualViewport?.addEventListener(event, lookSoon);
  document.addEventListener("DOMContentLoaded", () => {
    new MutationObserver(lookSoon).observe(document, { subtree: true, childList: true });
    // At once: a player may tap the first field that they see.
    tellFields();
  });

  let focus = 0;
  const focusTeller = tools.teller();
  const describe = (element: HTMLElement): FocusedField => {
    const common = { focus, ...placeOf(element.getBoundingClientRect()), ...kindOf(element) };
    if (!isTextField(element)) {
      const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = document.getSelection() ?? {};
      const isText = anchorNode instanceof Text;
      const [from, to] = isText ? [anchorOffset, focusNode === anchorNode ? focusOffset : anchorOffset] : [0, 0];
      const [start, end] = [Math.min(from, to), Math.max(from, to)];
      return { ...common, value: isText ? anchorNode.data : "", start, end, maxLength: null, readOnly: false };
    }
    const { value, maxLength, readOnly } = element;
    return {
      ...common,
      value: element.type === "password" ? "•".repeat(value.length) : value,
      // Some types, such as e-mail, don't say where the caret is.
      start: element.selectionStart ?? value.length,
      end: element.selectionEnd ?? value.length,
      maxLength: maxLength < 0 ? null : maxLength,
      readOnly,
    };
  };
  let telling = false;
  const tellFocus = () => {
    telling = false;
    // A frame inside tells for itself.
    if (document.activeElement instanceof HTMLIFrameElement) return;
    const element = focused();
    focusTeller.tell({ is: "focus", field: element && describe(element) });
  };
  const focusChanged = () => {
    if (!telling) setTimeout(tellFocus, 0);
    telling = true;
  };
  document.addEventListener("focusin", () => {
    focus++;
    focusChanged();
  });
  for (const event of ["focusout", "input", "selectionchange"]) document.addEventListener(event, focusChanged, true);
  // A phone's keyboard takes half of the page away.
  window.addEventListener("resize", () => focused()?.scrollIntoView({ block: "nearest" }));

  return {
    tellAll() {
      places.forget();
      focusTeller.forget();
      tellFields();
      tellFocus();
      tellSelection();
    },
    setCaret(start, end) {
      const field = focused();
      if (isTextField(field)) {
        if (field.selectionStart !== null) field.setSelectionRange(start, end);
        else if (start === 0 && end >= field.value.length) field.select();
        return;
      }
      const selection = document.getSelection();
      const node = selection?.anchorNode;
      if (!(node instanceof Text)) return;
      selection?.setBaseAndExtent(node, Math.min(start, node.length), node, Math.min(end, node.length));
    },
    blur() {
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    },
    pastes(text) {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true });
      return (document.activeElement ?? document.body).dispatchEvent(event);
    },
  };
}
