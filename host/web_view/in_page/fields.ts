import type { Field, FieldKind, FocusedField, ListOption, Rect } from "../../../src/platform/picture_wire.ts";
import type { HitResult } from "../../../src/platform/web_views.ts";

/** What a document tells the host of its fields; places are those of the shown box. */
export type FieldNews =
  | { is: "fields"; scrollX: number; scrollY: number; fields: Field[] }
  | { is: "focus"; field: FocusedField | null }
  | { is: "list"; list: number; several: boolean; options: ListOption[]; rect: Rect }
  | {
      is: "picker";
      picker: number;
      type: "date" | "time" | "datetime-local" | "month" | "week" | "color";
      value: string;
      min: string;
      max: string;
      step: string;
      rect: Rect;
    }
  | { is: "selection"; selection: { start: Rect; end: Rect; editable: boolean } | null };

/**
 * Runs beside `watch`, in the same world: fields, select lists and what is selected. It reaches the page as text, so it
 * uses nothing from outside itself.
 */
export function fields(binding: string) {
  const send = (globalThis as unknown as Record<string, (text: string) => void>)[binding];
  if (!send) return;
  const tell = (news: FieldNews) => send(JSON.stringify(news));
  const noText = ["button", "checkbox", "color", "file", "hidden", "image", "radio", "range", "reset", "submit"];
  const pickers = ["date", "time", "datetime-local", "month", "week", "color"];
  type Typed = HTMLInputElement | HTMLTextAreaElement;

  /** The window that the picture shows, and where this document lies in it. */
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
  const placeOf = (rect: { left: number; top: number; width: number; height: number }): Rect => {
    const { x, y, scale } = outermost();
    return {
      x: (rect.left + x) * scale,
      y: (rect.top + y) * scale,
      width: rect.width * scale,
      height: rect.height * scale,
    };
  };

  const isTyped = (element: Element | null): element is HTMLElement => {
    if (element instanceof HTMLInputElement) {
      return !element.disabled && !noText.includes(element.type) && !pickers.includes(element.type);
    }
    if (element instanceof HTMLTextAreaElement) return !element.disabled;
    return element instanceof HTMLElement && element.isContentEditable;
  };
  const isField = (element: Element): element is Typed =>
    element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  const kindOf = (element: HTMLElement): FieldKind => ({
    type: isField(element) ? element.type : "content",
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

  // Where fields lie, within some screens of what is visible.
  let lastFields = "";
  const tellFields = () => {
    if (document.visibilityState !== "visible") return;
    const found: Field[] = [];
    const all = document.querySelectorAll("input, textarea, [contenteditable]:not([contenteditable=false])");
    for (const element of all) {
      if (found.length === 200) break;
      if (!isTyped(element)) continue;
      const rect = element.getBoundingClientRect();
      const isNear = rect.bottom > -2 * innerHeight && rect.top < 3 * innerHeight;
      if (!isNear || rect.width < 4 || rect.height < 4 || !element.checkVisibility({ visibilityProperty: true })) continue;
      found.push({ ...placeOf(rect), ...kindOf(element), fixed: isFixed(element) });
    }
    const { pageLeft, pageTop } = outermost();
    const news: FieldNews = { is: "fields", scrollX: pageLeft, scrollY: pageTop, fields: found };
    const text = JSON.stringify(news);
    if (text !== lastFields) send(text);
    lastFields = text;
  };
  let looking: ReturnType<typeof setTimeout> | undefined;
  const lookSoon = () => {
    looking ??= setTimeout(() => {
      looking = undefined;
      tellFields();
      tellSelection();
    }, 200);
  };

  // The field that has the focus.
  let focus = 0;
  let lastFocus = "null";
  const focused = () => {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return isTyped(element) ? element : null;
  };
  const describe = (element: HTMLElement): FocusedField => {
    const common = { focus, ...placeOf(element.getBoundingClientRect()), ...kindOf(element) };
    if (!isField(element)) {
      const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = document.getSelection() ?? {};
      const value = anchorNode instanceof Text ? anchorNode.data : "";
      const end = focusNode === anchorNode ? focusOffset : anchorOffset;
      const [from, to] = anchorNode instanceof Text ? [anchorOffset, end] : [0, 0];
      return { ...common, value, start: Math.min(from, to), end: Math.max(from, to), maxLength: null, readOnly: false };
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
    // The frame inside tells for itself.
    if (document.activeElement instanceof HTMLIFrameElement) return;
    const element = focused();
    const text = JSON.stringify({ is: "focus", field: element && describe(element) } satisfies FieldNews);
    if (text !== lastFocus) send(text);
    lastFocus = text;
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

  // What a finger selected.
  let byTouch = false;
  let lastSelection = "null";
  const tellSelection = () => {
    const selection = document.getSelection();
    const field = focused();
    let ends: { start: Rect; end: Rect; editable: boolean } | null = null;
    if (byTouch && field && isField(field)) {
      if (field.selectionStart !== field.selectionEnd) {
        // A field doesn't tell where its characters are.
        const { x, y, width, height } = placeOf(field.getBoundingClientRect());
        ends = { start: { x, y, width: 0, height }, end: { x: x + width, y, width: 0, height }, editable: true };
      }
    } else if (byTouch && selection && !selection.isCollapsed && selection.rangeCount > 0) {
      const rects = [...selection.getRangeAt(0).getClientRects()].filter(({ width }) => width > 0);
      const [first, last] = [rects[0], rects.at(-1)];
      if (first && last) {
        ends = {
          start: placeOf({ left: first.left, top: first.top, width: 0, height: first.height }),
          end: placeOf({ left: last.right, top: last.top, width: 0, height: last.height }),
          editable: field !== null,
        };
      }
    }
    if (!ends) byTouch = false;
    const text = JSON.stringify({ is: "selection", selection: ends } satisfies FieldNews);
    if (text !== lastSelection) send(text);
    lastSelection = text;
  };
  document.addEventListener("selectionchange", tellSelection);

  const inClient = (x: number, y: number): [number, number] => {
    const at = outermost();
    return [x / at.scale - at.x, y / at.scale - at.y];
  };
  const selectWord = (element: Element, x: number, y: number) => {
    const selection = document.getSelection();
    if (!selection) return;
    byTouch = true;
    if (isTyped(element) && isField(element)) {
      element.focus();
      const caret = document.caretPositionFromPoint(x, y);
      const at = caret?.offsetNode === element ? caret.offset : element.value.length;
      const before = /[^\s\p{P}]*$/u.exec(element.value.slice(0, at))![0].length;
      const after = /^[^\s\p{P}]*/u.exec(element.value.slice(at))![0].length;
      if (element.selectionStart !== null) element.setSelectionRange(at - before, at + after);
      else element.select();
      return;
    }
    const caret = document.caretPositionFromPoint(x, y);
    if (!(caret?.offsetNode instanceof Text) || getComputedStyle(element).userSelect === "none") return;
    selection.collapse(caret.offsetNode, caret.offset);
    selection.modify("move", "forward", "character");
    selection.modify("move", "backward", "word");
    selection.modify("extend", "forward", "word");
    // Some systems take the blank behind the word along.
    while (/\s$/.test(selection.toString())) selection.modify("extend", "backward", "character");
  };

  // Select lists and pickers, which the engine would draw outside the page.
  let count = 0;
  let open: HTMLSelectElement | HTMLInputElement | undefined;
  let pointer = "mouse";
  const openList = (select: HTMLSelectElement) => {
    select.focus();
    open = select;
    const options = [...select.options].map((option): ListOption => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null;
      return {
        label: option.label,
        group: group?.label ?? "",
        disabled: option.disabled || group?.disabled === true,
        selected: option.selected,
      };
    });
    const rect = placeOf(select.getBoundingClientRect());
    tell({ is: "list", list: ++count, several: select.multiple, options, rect });
  };
  const openPicker = (input: HTMLInputElement) => {
    input.focus();
    open = input;
    const { type, value, min, max, step } = input;
    const rect = placeOf(input.getBoundingClientRect());
    tell({ is: "picker", picker: ++count, type: type as "date", value, min, max, step, rect });
  };
  /** Opens what this is, when it is one of them. */
  const opens = (target: EventTarget | undefined): boolean => {
    const element = target instanceof HTMLOptionElement ? target.closest("select") : target;
    if (element instanceof HTMLSelectElement && !element.disabled) {
      // A mouse can use a list that is open already; a finger can't choose several there.
      if (pointer === "mouse" && (element.multiple || element.size > 1)) return false;
      openList(element);
      return true;
    }
    if (!(element instanceof HTMLInputElement) || !pickers.includes(element.type)) return false;
    if (element.disabled || element.readOnly) return false;
    openPicker(element);
    return true;
  };
  const first = (event: Event) => event.composedPath()[0];
  const instead = (event: Event) => {
    if (!opens(first(event))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener(
    "pointerdown",
    (event) => {
      pointer = event.pointerType;
    },
    true,
  );
  window.addEventListener(
    "mousedown",
    (event) => {
      if (event.button === 0 && !(first(event) instanceof HTMLInputElement)) instead(event);
    },
    true,
  );
  window.addEventListener(
    "click",
    (event) => {
      const target = first(event);
      if (target instanceof HTMLInputElement && opens(target)) event.preventDefault();
    },
    true,
  );
  window.addEventListener(
    "keydown",
    (event) => {
      const target = first(event);
      const isOpening = event.key === " " || event.key === "Enter" || (event.altKey && event.key === "ArrowDown");
      if (!isOpening) return;
      if (target instanceof HTMLSelectElement ? target.size <= 1 && !target.multiple : event.key !== "Enter") instead(event);
    },
    true,
  );
  window.addEventListener("kuvo-open", instead, true);

  for (const event of ["load", "scroll", "resize", "click", "transitionend", "focusin"]) {
    window.addEventListener(event, lookSoon, { capture: true, passive: true });
  }
  document.addEventListener("visibilitychange", lookSoon);
  document.addEventListener("DOMContentLoaded", () => {
    new MutationObserver(lookSoon).observe(document, { subtree: true, childList: true });
    lookSoon();
  });
  // A phone's keyboard covers half of the page.
  window.addEventListener("resize", () => {
    const element = focused();
    if (element) element.scrollIntoView({ block: "nearest" });
  });

  return {
    /** Somebody new looks at the page: everything counts as unsaid. */
    tellAll() {
      lastFields = "";
      lastFocus = "";
      lastSelection = "null";
      tellFields();
      tellFocus();
      tellSelection();
    },
    hold(x: number, y: number, hit: HitResult): boolean {
      const [left, top] = inClient(x, y);
      const element = document.elementFromPoint(left, top);
      const editable = isTyped(element);
      if (element && (editable || hit.type === 0)) selectWord(element, left, top);
      return editable;
    },
    selectTo(edge: "start" | "end", x: number, y: number) {
      const selection = document.getSelection();
      const [left, top] = inClient(x, y);
      const caret = document.caretPositionFromPoint(left, top);
      if (!selection || selection.rangeCount === 0 || !caret) return;
      const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
      if (edge === "start") selection.setBaseAndExtent(endContainer, endOffset, caret.offsetNode, caret.offset);
      else selection.setBaseAndExtent(startContainer, startOffset, caret.offsetNode, caret.offset);
    },
    selectAll() {
      byTouch = true;
      document.execCommand("selectAll");
    },
    unselect() {
      const field = focused();
      if (field && isField(field) && field.selectionEnd !== null) {
        field.setSelectionRange(field.selectionEnd, field.selectionEnd);
      } else document.getSelection()?.removeAllRanges();
    },
    /** The caret or selection inside the field that has the focus. */
    setCaret(start: number, end: number) {
      const field = focused();
      if (field && isField(field)) {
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
    copy: (cut: boolean) => document.execCommand(cut ? "cut" : "copy"),
    /** True: the page did nothing with it, the text still has to be written. */
    pastes(text: string): boolean {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true });
      return (document.activeElement ?? document.body).dispatchEvent(event);
    },
    choose(list: number, chosen: number[]) {
      if (list !== count || !(open instanceof HTMLSelectElement)) return;
      const before = [...open.selectedOptions].map(({ index }) => index);
      if (before.join() === chosen.join()) return;
      if (open.multiple) for (const option of open.options) option.selected = chosen.includes(option.index);
      else open.selectedIndex = chosen[0] ?? -1;
      changed(open);
    },
    pick(picker: number, value: string) {
      if (picker !== count || !(open instanceof HTMLInputElement) || open.value === value) return;
      open.value = value;
      changed(open);
    },
  };

  function changed(element: HTMLElement) {
    element.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    element.dispatchEvent(new Event("change", { bubbles: true }));
  }
}
