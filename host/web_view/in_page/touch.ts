import type { HitResult } from "../../../src/platform/web_views.ts";
import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/** Finds links and images under a finger or the mouse, selects text by touch, and offers to copy and paste. */
export function createLinkLookupAndSelectionFunctions(tools: HostPageScriptHelpers): Pick<
  PageFunctionsCalledByHost,
  | "selectWordOrDescribeLink"
  | "moveSelectionEdge"
  | "selectAll"
  | "clearSelection"
  | "hideSelectionHandles"
  | "tryCopyOrCut"
> & {
  reportSelection(): void;
} {
  const {
    sendMessage,
    listen,
    toBoxRect,
    toDocumentPoint,
    isEditable,
    isTextField,
    getEditContext,
    getFocusedField,
    closedShadowRoots,
    unclobber,
  } = tools;
  const page = unclobber(document);

  /** Finds the element at a point, also inside shadow roots. */
  const findElementAt = (x: number, y: number) => {
    let foundElement = page.elementFromPoint(x, y);
    for (;;) {
      const shadowRoot = foundElement && (unclobber(foundElement).shadowRoot ?? closedShadowRoots.get(foundElement));
      const innerElement = shadowRoot?.elementFromPoint(x, y);
      if (!innerElement || unclobber(innerElement).getRootNode() !== shadowRoot) return foundElement;
      foundElement = innerElement;
    }
  };
  const findLink = (start: Element | null): HTMLAnchorElement | null => {
    const element = start && unclobber(start);
    const link = element?.closest<HTMLAnchorElement>("a[href]");
    if (link || !element) return link ?? null;
    const rootNode = element.getRootNode();
    return rootNode instanceof ShadowRoot ? findLink(rootNode.host) : null;
  };
  const describeLinkOrImage = (element: Element | null): HitResult => {
    const url = findLink(element)?.href ?? null;
    const imageUrl = element instanceof HTMLImageElement ? element.currentSrc || element.src : null;
    if (imageUrl) return { type: url === null ? 5 : 8, extra: imageUrl, url };
    return { type: url === null ? 0 : 7, extra: url, url };
  };
  /**
   * Whether no element of the path can scroll up or reacts to a finger that moves down. Pulling down may then refresh
   * the page.
   */
  const canPullDown = (path: EventTarget[]) => {
    for (const target of path) {
      if (!(target instanceof Element)) continue;
      const { touchAction, flexDirection, overflowY } = getComputedStyle(target);
      // No pull to refresh on maps, games and drawings, which react to moving fingers themselves.
      if (touchAction && !/auto|manipulation|pan-y|pan-up/.test(touchAction)) return false;
      // In a chat with reversed direction, `scrollTop` is 0 at the lower end and negative above.
      const isReversed = flexDirection === "column-reverse" && /auto|scroll/.test(overflowY);
      const { scrollTop, clientHeight, scrollHeight } = unclobber(target);
      if (scrollTop > (isReversed ? clientHeight - scrollHeight + 1 : 0)) return false;
    }
    return window.visualViewport!.pageTop <= 0;
  };
  listen("pointerdown", (event) => {
    if (pasteTarget) {
      pasteTarget = undefined;
      reportSelection();
    }
    if (event.isTrusted) sendMessage({ is: "pressed" });
  });

  const longPressMs = 500;
  /**
   * The only finger on the screen, or the last one. `isHandledByPage`: a script of the web page handles its movement.
   * `hasLongPressed`: it was lifted after a long press.
   */
  let currentFinger:
    | { startedAt: number; canPull: boolean; hasMoved: boolean; isHandledByPage: boolean; hasLongPressed: boolean }
    | undefined;
  /**
   * Checks after the web page's own listeners whether one of them has cancelled the event, to handle the finger itself.
   */
  const detectHandlingByPage = (event: Event, onNotHandled?: () => void) => {
    const touchingFinger = currentFinger;
    setTimeout(() => {
      if (!touchingFinger) return;
      touchingFinger.isHandledByPage ||= event.defaultPrevented;
      if (!touchingFinger.isHandledByPage) onNotHandled?.();
    }, 0);
  };
  listen("touchstart", (event) => {
    if (!event.isTrusted) return;
    const isSingleFinger = event.touches.length === 1;
    const canPull = isSingleFinger && canPullDown(event.composedPath());
    currentFinger = isSingleFinger
      ? { startedAt: event.timeStamp, canPull, hasMoved: false, isHandledByPage: false, hasLongPressed: false }
      : undefined;
    detectHandlingByPage(event);
  });
  listen("touchmove", (event) => {
    // The first movement decides whether the page or the browser handles the finger, as on a phone.
    if (!currentFinger || currentFinger.hasMoved || !event.isTrusted) return;
    currentFinger.hasMoved = true;
    if (currentFinger.canPull) detectHandlingByPage(event, () => sendMessage({ is: "pulls" }));
  });
  listen("touchend", (event) => {
    if (currentFinger)
      currentFinger.hasLongPressed =
        !currentFinger.hasMoved && event.timeStamp - currentFinger.startedAt >= longPressMs;
  });
  // Suppresses the click that the engine sends after a long press. Cancelling "touchend" would also prevent the click,
  // but games ignore cancelled events and wouldn't notice that the finger was lifted.
  for (const type of ["mouseover", "mouseenter", "mousemove", "mousedown", "mouseup", "click"] as const) {
    listen(type, (event: MouseEvent & { sourceCapabilities?: { firesTouchEvents: boolean } | null }) => {
      if (!currentFinger?.hasLongPressed || !event.sourceCapabilities?.firesTouchEvents) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    });
  }
  /**
   * Returns whether the web page allows a menu for a long press. Pages that use long presses themselves cancel this
   * event.
   */
  const isMenuAllowed = (element: Element | null, x: number, y: number) => {
    const at = { clientX: x, clientY: y, pointerType: "touch" };
    const event = new PointerEvent("contextmenu", { ...at, bubbles: true, cancelable: true, composed: true });
    return !element || unclobber(element).dispatchEvent(event);
  };

  const viewport = window === top ? window.visualViewport : null;
  viewport?.addEventListener("resize", () => sendMessage({ is: "scale", scale: viewport.scale }));

  // Whether text was selected by touch. Only such a selection has handles.
  let isSelectedByTouch = false;
  /**
   * The field on which a finger has rested without selecting text. The app offers to paste there until the field is
   * changed or left.
   */
  let pasteTarget: { field: HTMLElement; text: string | null; isEmpty: boolean } | undefined;
  const getText = (field: HTMLElement) => (isTextField(field) ? field.value : unclobber(field).textContent);
  type InputOrTextArea = HTMLInputElement | HTMLTextAreaElement;
  /**
   * Returns the index of the character at a point in a field, or at the nearest edge for a point outside. Null:
   * unknown.
   */
  const getCharacterIndex = (field: InputOrTextArea, x: number, y: number): number | null => {
    const { left, top, right, bottom } = field.getBoundingClientRect();
    const clampInside = (at: number, from: number, to: number) => Math.min(Math.max(at, from + 4), to - 4);
    const caret = page.caretPositionFromPoint(clampInside(x, left, right), clampInside(y, top, bottom));
    return caret?.offsetNode === field ? caret.offset : null;
  };
  /**
   * Returns the first integer that fulfils a condition, by binary search. All integers after it must fulfil the
   * condition, too.
   */
  const findFirstInteger = (from: number, to: number, isFulfilled: (at: number) => boolean) => {
    let [low, high] = [Math.floor(from), Math.ceil(to)];
    while (low < high) {
      const middle = Math.floor((low + high) / 2);
      if (isFulfilled(middle)) high = middle;
      else low = middle + 1;
    }
    return low;
  };
  /**
   * Finds the position of one end of the selection in a field. Fields only report which character is at a point, so
   * this searches for the point. The result starts at the field's upper edge, to keep the menu above the field.
   */
  const getSelectionEdge = (field: InputOrTextArea, edge: "start" | "end") => {
    const { left, top, right, bottom } = field.getBoundingClientRect();
    const { paddingLeft, paddingTop, lineHeight, fontSize } = getComputedStyle(field);
    const characterIndex = (edge === "start" ? field.selectionStart : field.selectionEnd) ?? 0;
    // The end of a line has the same index as the start of the next line.
    const lastIndex = edge === "start" ? characterIndex + 1 : characterIndex;
    const lineTop = findFirstInteger(top, bottom, (y) => (getCharacterIndex(field, right, y) ?? 0) >= lastIndex);
    const lineHeightPixels = Number.parseFloat(lineHeight) || Number.parseFloat(fontSize) * 1.2;
    const textTop = Math.max(lineTop, top + field.clientTop + Number.parseFloat(paddingTop));
    // The first visible line of a scrolled field may be partly hidden, so that the next line begins sooner.
    const lineEndIndex = getCharacterIndex(field, right, lineTop) ?? 0;
    const nextLineTop = findFirstInteger(
      lineTop,
      bottom,
      (y) => (getCharacterIndex(field, right, y) ?? 0) > lineEndIndex,
    );
    const lineBottom = field.localName === "input" ? bottom : Math.min(textTop + lineHeightPixels, nextLineTop);
    const x = findFirstInteger(
      left,
      right,
      (at) => (getCharacterIndex(field, at, lineBottom - lineHeightPixels / 2) ?? 0) >= characterIndex,
    );
    const textLeft = Math.max(x, left + field.clientLeft + Number.parseFloat(paddingLeft));
    return toBoxRect({ left: textLeft, top, width: 0, height: lineBottom - top });
  };
  const selectionReporter = tools.createReporter();
  const reportSelection = () => {
    if (!isSelectedByTouch) return;
    const selection = page.getSelection();
    const field = getFocusedField();
    const currentPasteTarget =
      field && pasteTarget?.field === field && pasteTarget.text === getText(field) ? pasteTarget : null;
    if (field && (currentPasteTarget || (isTextField(field) && field.selectionStart !== field.selectionEnd))) {
      const isEmpty = currentPasteTarget?.isEmpty === true || (isTextField(field) && field.type === "password");
      const { x, y, width, height } = toBoxRect(unclobber(field).getBoundingClientRect());
      const [start, end] =
        isTextField(field) && !isEmpty && field.selectionStart !== null
          ? [getSelectionEdge(field, "start"), getSelectionEdge(field, "end")]
          : [x, x + width].map((edge) => ({ x: edge, y, width: 0, height }));
      selectionReporter.sendIfChanged({
        is: "selection",
        selection: { start: start!, end: end!, editable: true, isEmpty },
      });
      return;
    }
    const range = selection && !selection.isCollapsed && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
    const selectionRects = [...(range?.getClientRects() ?? [])].filter(({ width }) => width > 0);
    const [first, last] = [selectionRects[0], selectionRects.at(-1)];
    isSelectedByTouch = first !== undefined && last !== undefined;
    if (!first || !last) {
      selectionReporter.sendIfChanged({ is: "selection", selection: null });
      return;
    }
    const start = toBoxRect({ left: first.left, top: first.top, width: 0, height: first.height });
    const end = toBoxRect({ left: last.right, top: last.top, width: 0, height: last.height });
    selectionReporter.sendIfChanged({ is: "selection", selection: { start, end, editable: field !== null } });
  };
  listen("selectionchange", reportSelection);
  listen("scrollend", reportSelection);

  /**
   * Offers to paste after a long press on an editable element without a word under the finger, such as an empty field.
   */
  const offerPaste = (element: HTMLElement, x: number, y: number) => {
    if (!isTextField(element)) {
      const selection = page.getSelection();
      let caret = page.caretPositionFromPoint(x, y);
      const range = selection && !selection.isCollapsed ? selection.getRangeAt(0) : null;
      // Keeps selected text only under the finger. Text that is selected elsewhere may have been copied to be pasted
      // here.
      if (caret && range?.isPointInRange(caret.offsetNode, caret.offset)) return;
      let editingHost = element;
      for (let ancestor: HTMLElement | null = editingHost; ancestor && unclobber(ancestor).isContentEditable; ) {
        editingHost = ancestor;
        ancestor = unclobber(ancestor).parentElement;
      }
      unclobber(editingHost).focus({ preventScroll: true });
      caret = page.caretPositionFromPoint(x, y);
      if (caret && unclobber(editingHost).contains(caret.offsetNode))
        selection?.collapse(caret.offsetNode, caret.offset);
    } else if (element.selectionStart !== element.selectionEnd) return;
    const field = getFocusedField();
    // Treats a field that is selected as a whole as not empty, as fields for numbers don't report their selection.
    const isEmpty = !(isTextField(field) && field.selectionStart === null && field.value !== "");
    pasteTarget = field ? { field, text: getText(field), isEmpty } : undefined;
  };

  /**
   * Offers to cut, copy and paste after a right click on a field or on selected text, and opens the menu of a link or an
   * image. The browser has already moved focus and caret.
   */
  const openMenuForRightClick = (x: number, y: number) => {
    const target = findElementAt(x, y);
    const start = toBoxRect({ left: x, top: y, width: 0, height: 0 });
    const selection = page.getSelection();
    const field = getFocusedField();
    const isOnField = field !== null && unclobber(field).contains(target);
    const isOnSelectedText =
      selection !== null &&
      selection.rangeCount > 0 &&
      [...selection.getRangeAt(0).getClientRects()].some(
        ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
      );
    const hit = describeLinkOrImage(target);
    if (isOnField || isOnSelectedText) {
      isSelectedByTouch = false;
      selectionReporter.forgetLastMessage();
      const editable = isOnField && !(isTextField(field) && field.readOnly);
      const isEmpty = String(selection) === "" || (isTextField(field) && field.type === "password");
      selectionReporter.sendIfChanged({
        is: "selection",
        selection: { start, end: start, editable, isEmpty, isByMouse: true },
      });
    } else if (hit.type !== 0) sendMessage({ is: "linkMenu", hit });
  };
  listen("contextmenu", (event) => {
    if (!event.isTrusted) return;
    // Waits for the web page's own listeners. A page with its own menu cancels the event.
    setTimeout(() => {
      if (!event.defaultPrevented) openMenuForRightClick(event.clientX, event.clientY);
    }, 0);
  });

  /**
   * Returns the range of the word at an index of a text, by the rules of a double click: "25,000" and "don't" are one
   * word. A symbol such as an emoji counts if no word touches the index. The range is empty at spaces and punctuation.
   */
  const findWordRange = (text: string, index: number): [start: number, end: number] => {
    const segments = new Intl.Segmenter(undefined, { granularity: "word" }).segment(text);
    const adjacentSegments = [segments.containing(index), segments.containing(index - 1)];
    const word =
      adjacentSegments.find((one) => one?.isWordLike) ??
      adjacentSegments.find((one) => one && /[^\s\p{P}]/u.test(one.segment));
    return word ? [word.index, word.index + word.segment.length] : [index, index];
  };

  /** Selects the word at a point. Returns false if there is none. */
  const selectWord = (element: Element, x: number, y: number): boolean => {
    const caret = page.caretPositionFromPoint(x, y);
    if (isTextField(element)) {
      element.focus();
      if (element.selectionStart === null) {
        element.select();
        return true;
      }
      const caretIndex = caret?.offsetNode === element ? caret.offset : element.value.length;
      element.setSelectionRange(...findWordRange(element.value, caretIndex));
      return true;
    }
    const selection = page.getSelection();
    // Excludes labels of buttons, which can't be selected.
    const isSelectableText = getComputedStyle(element).userSelect !== "none" && !unclobber(element).closest("button");
    if (!selection || !(caret?.offsetNode instanceof Text) || !isSelectableText) return false;
    const text = caret.offsetNode.data;
    // Ignores points beside the text, where the browser still finds a caret.
    const range = page.createRange();
    range.selectNodeContents(caret.offsetNode);
    const isPointInText = [...range.getClientRects()].some(
      ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
    );
    if (!isPointInText) return false;
    // Removes the focus from a field, as copying would otherwise use that field.
    const field = getFocusedField();
    if (field) unclobber(field).blur();
    const [start, end] = findWordRange(text, caret.offset);
    // Selects at least one character, as an empty selection would have no menu.
    selection.setBaseAndExtent(
      caret.offsetNode,
      start,
      caret.offsetNode,
      Math.min(Math.max(end, start + 1), text.length),
    );
    return true;
  };

  return {
    reportSelection,
    selectWordOrDescribeLink(x, y) {
      const point = toDocumentPoint(x, y);
      const element = findElementAt(...point);
      if (currentFinger?.isHandledByPage || !isMenuAllowed(element, ...point))
        return { hit: describeLinkOrImage(null), editable: false, isHandledByApp: false };
      const hit = describeLinkOrImage(element);
      const editable = isEditable(element);
      let isHandledByApp = editable || hit.type !== 0;
      if (element && (editable || hit.type === 0)) {
        isSelectedByTouch = true;
        pasteTarget = undefined;
        selectionReporter.forgetLastMessage();
        isHandledByApp = selectWord(element, ...point) || isHandledByApp;
        if (isEditable(element)) offerPaste(element, ...point);
        // Reports the selection in any case. The engine reports only changes, and a word that was still selected would
        // get no menu.
        reportSelection();
      }
      return { hit, editable, isHandledByApp };
    },
    moveSelectionEdge(edge, x, y) {
      const field = getFocusedField();
      if (isTextField(field)) {
        const characterIndex = getCharacterIndex(field, ...toDocumentPoint(x, y));
        const { selectionStart: first, selectionEnd: last } = field;
        if (characterIndex === null || first === null || last === null) return;
        // Keeps one character selected, as the handles would otherwise disappear.
        if (edge === "start") field.setSelectionRange(Math.min(characterIndex, last - 1), last);
        else field.setSelectionRange(first, Math.max(characterIndex, first + 1));
        return;
      }
      const selection = page.getSelection();
      const caret = page.caretPositionFromPoint(...toDocumentPoint(x, y));
      if (!selection || selection.rangeCount === 0 || !caret) return;
      const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
      if (edge === "start") selection.setBaseAndExtent(endContainer, endOffset, caret.offsetNode, caret.offset);
      else selection.setBaseAndExtent(startContainer, startOffset, caret.offsetNode, caret.offset);
    },
    selectAll() {
      if (pasteTarget?.isEmpty) pasteTarget = undefined;
      page.execCommand("selectAll");
    },
    clearSelection() {
      const field = getFocusedField();
      if (isTextField(field) && field.selectionEnd !== null) {
        field.setSelectionRange(field.selectionEnd, field.selectionEnd);
      } else page.getSelection()?.removeAllRanges();
    },
    hideSelectionHandles() {
      isSelectedByTouch = false;
      pasteTarget = undefined;
      selectionReporter.sendIfChanged({ is: "selection", selection: null });
    },
    tryCopyOrCut(cut) {
      // Leaves copying and cutting in editors that draw their own text to the engine's command, as only that can cut.
      if (getEditContext(getFocusedField())) return false;
      page.execCommand(cut ? "cut" : "copy");
      sendMessage({ is: "copied", text: "" });
      return true;
    },
  };
}
