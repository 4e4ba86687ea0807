import type {
  FocusedTextField,
  TextFieldKeyboardAttributes,
  VisibleTextField,
} from "../../../src/platform/live_view_protocol.ts";
import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/** Reports the editable fields of the document, and the field that has the focus. */
export function reportFieldsAndCreateFunctions(
  tools: HostPageScriptHelpers,
  reportSelection: () => void,
): Pick<
  PageFunctionsCalledByHost,
  | "reportFieldsAndSelection"
  | "scrollToFocusedField"
  | "moveFieldSelection"
  | "blurFocusedElement"
  | "pasteOrReturnHostStep"
> & {
  /** Returns the element whose closed shadow root may have the focus, so that the host can open it. */
  getClosedShadowHost(): Element | null;
  addClosedShadowRoot(host: Element, shadowRoot: ShadowRoot): void;
} {
  const {
    sendMessage,
    listen,
    toBoxRect,
    isEditable,
    isTextField,
    getEditContext,
    getFocusedField,
    getActiveElement,
    closedShadowRoots,
    unclobber,
  } = tools;
  const page = unclobber(document);
  const uncorrectedFieldSelector =
    "[autocorrect=off i], [type=email], [type=url], [autocomplete=username], [autocomplete=email]";
  const getFieldKind = (field: HTMLElement): TextFieldKeyboardAttributes => {
    const element = unclobber(field);
    return {
      type: isTextField(field) ? field.type : "content",
      inputMode: element.inputMode,
      enterHint: element.enterKeyHint,
      autocapitalize: element.autocapitalize,
      autocorrects: !element.matches(uncorrectedFieldSelector),
    };
  };
  const hasFixedPosition = (element: Element) => {
    for (let at: Element | null = element; at; at = unclobber(at).parentElement) {
      if (getComputedStyle(at).position === "fixed") return true;
    }
    return false;
  };

  /** Shadow roots in which the focus has been. */
  const visitedShadowRoots = new Set<ShadowRoot>();
  const editableSelector = "input, textarea, [contenteditable]:not([contenteditable=false]), [tabindex], canvas";
  const fieldsReporter = tools.createReporter();
  const reportFields = () => {
    if (page.visibilityState !== "visible") return;
    for (const shadowRoot of visitedShadowRoots) if (!shadowRoot.isConnected) visitedShadowRoots.delete(shadowRoot);
    const visibleFields: VisibleTextField[] = [];
    const candidates = [page, ...visitedShadowRoots].flatMap((root) => [...root.querySelectorAll(editableSelector)]);
    if (page.designMode === "on" && page.body) candidates.push(page.body);
    for (const field of candidates) {
      if (visibleFields.length === 200) break;
      if (!isEditable(field)) continue;
      const element = unclobber(field);
      const rect = element.getBoundingClientRect();
      // Includes fields some screens away, as the page may scroll that far before they are measured again.
      const isNearViewport = rect.bottom > -2 * innerHeight && rect.top < 3 * innerHeight;
      if (
        !isNearViewport ||
        rect.width < 4 ||
        rect.height < 4 ||
        !element.checkVisibility({ visibilityProperty: true })
      )
        continue;
      visibleFields.push({ ...toBoxRect(rect), ...getFieldKind(field), fixed: hasFixedPosition(field) });
    }
    const { pageLeft: scrollX, pageTop: scrollY } = window.visualViewport!;
    const frameElements = [...page.querySelectorAll("iframe")].slice(0, 50);
    const frameRects = frameElements.map((frame) => toBoxRect(frame.getBoundingClientRect()));
    const { x, y } = toBoxRect(new DOMRect());
    const documentPlacement = { x, y, scale: window.visualViewport!.scale };
    fieldsReporter.sendIfChanged({
      is: "fields",
      scrollX,
      scrollY,
      fields: visibleFields,
      documentPlacement,
      frameRects,
    });
  };
  let isReportScheduled = false;
  const scheduleFieldsReport = () => {
    if (isReportScheduled) return;
    isReportScheduled = true;
    setTimeout(() => {
      isReportScheduled = false;
      reportFields();
      // Reports the new position of the focused field after scrolling. The app's toasts avoid it.
      if (getFocusedField()) reportFocus();
    }, 200);
  };
  for (const event of ["load", "scroll", "resize", "click", "transitionend", "focusin", "visibilitychange"] as const) {
    listen(event, scheduleFieldsReport);
  }
  // Zooming by pinching causes no event of the window.
  for (const event of ["resize", "scroll"]) window.visualViewport?.addEventListener(event, scheduleFieldsReport);
  const documentObserver = new MutationObserver(scheduleFieldsReport);
  tools.onDocumentReady(() => {
    documentObserver.observe(document, { subtree: true, childList: true });
    // Reports the fields of a new document without the usual delay, as the user may tap the first one that they see.
    reportFields();
  });

  let focusNumber = 0;
  const focusReporter = tools.createReporter();
  const describeField = (element: HTMLElement): FocusedTextField => {
    const commonProperties = {
      focus: focusNumber,
      ...toBoxRect(unclobber(element).getBoundingClientRect()),
      ...getFieldKind(element),
    };
    const editContext = getEditContext(element);
    if (editContext) {
      const [start, end] = [editContext.selectionStart, editContext.selectionEnd].sort((one, other) => one - other);
      return {
        ...commonProperties,
        value: editContext.text,
        start: start!,
        end: end!,
        maxLength: null,
        readOnly: false,
      };
    }
    if (!isTextField(element)) {
      const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = page.getSelection() ?? {};
      const isTextNode = anchorNode instanceof Text;
      const [from, to] = isTextNode ? [anchorOffset, focusNode === anchorNode ? focusOffset : anchorOffset] : [0, 0];
      const [start, end] = [Math.min(from, to), Math.max(from, to)];
      return {
        ...commonProperties,
        value: isTextNode ? anchorNode.data : "",
        start,
        end,
        maxLength: null,
        readOnly: false,
      };
    }
    const { value, maxLength, readOnly } = element;
    return {
      ...commonProperties,
      value: element.type === "password" ? "•".repeat(value.length) : value,
      // Some fields, such as those for e-mail addresses, don't report their caret.
      start: element.selectionStart ?? value.length,
      end: element.selectionEnd ?? value.length,
      maxLength: maxLength < 0 ? null : maxLength,
      readOnly,
    };
  };
  /** Matches the tag names of elements that can have a shadow root. */
  const shadowHostTagPattern = /-|^(article|aside|blockquote|div|footer|h[1-6]|header|main|nav|p|section|span)$/;
  let closedShadowHost: Element | null = null;
  const reportedShadowHosts = new WeakSet<Element>();
  let isFocusReportScheduled = false;
  const reportFocus = () => {
    isFocusReportScheduled = false;
    // Ignores the active element of a frame without the focus, as a frame remembers it.
    const element = window === top || page.hasFocus() ? getFocusedField() : null;
    focusReporter.sendIfChanged({ is: "focus", field: element && describeField(element) });
    const host = getActiveElement();
    if (element || !host || reportedShadowHosts.has(host)) return;
    const { shadowRoot, localName } = unclobber(host);
    if (shadowRoot || !shadowHostTagPattern.test(localName)) return;
    reportedShadowHosts.add(host);
    closedShadowHost = host;
    sendMessage({ is: "closedPart" });
  };
  const scheduleFocusReport = () => {
    if (!isFocusReportScheduled) setTimeout(reportFocus, 0);
    isFocusReportScheduled = true;
  };

  const onFocusIn = (event: Event) => {
    focusNumber++;
    scheduleFocusReport();
    for (const target of event.composedPath()) if (target instanceof ShadowRoot) watchShadowRoot(target);
  };
  /** Listens inside a shadow root, as focus changes within it cause no event outside. */
  const watchShadowRoot = (shadowRoot: ShadowRoot) => {
    if (visitedShadowRoots.has(shadowRoot)) return;
    visitedShadowRoots.add(shadowRoot);
    shadowRoot.addEventListener("focusin", onFocusIn);
    for (const event of ["focusout", "input", "selectionchange"])
      shadowRoot.addEventListener(event, scheduleFocusReport);
  };
  listen("focusin", onFocusIn);
  // "focus": in a frame that is editable as a whole, only the window gets the focus. "keyup": many pages reformat a
  // number only when its key is released.
  for (const event of ["focus", "blur", "input", "keyup", "selectionchange"] as const)
    listen(event, scheduleFocusReport);
  /** Content that the next "copy" event writes to the engine's clipboard. Null: the web page copies by itself. */
  let contentToCopy: { text: string; html: string | null } | null = null;
  // Listens before the web page does, which may block copying.
  listen("copy", (event) => {
    if (!contentToCopy) return;
    event.clipboardData?.setData("text/plain", contentToCopy.text);
    if (contentToCopy.html !== null) event.clipboardData?.setData("text/html", contentToCopy.html);
    event.preventDefault();
    event.stopImmediatePropagation();
  });
  /**
   * Writes text to the engine's clipboard. Pasted from there, formatted text loses any scripts, as in every browser.
   */
  const fillClipboard = (text: string, html: string | null) => {
    contentToCopy = { text, html };
    page.execCommand("copy");
    contentToCopy = null;
  };
  // Hides key events that only the host has sent, to run an editing command.
  listen("keydown", (event) => {
    if (event.isTrusted && /^(Copy|Cut|Paste)$/.test(event.key)) event.stopImmediatePropagation();
  });
  const scrollToField = () => {
    const field = getFocusedField();
    if (field) unclobber(field).scrollIntoView({ block: "nearest" });
  };
  // Scrolls the focused field into view when a phone's keyboard has made the page smaller. Frames don't notice that, so
  // the host informs them.
  listen("resize", () => {
    scrollToField();
    if (page.activeElement instanceof HTMLIFrameElement) sendMessage({ is: "resized" });
  });

  return {
    reportFieldsAndSelection() {
      fieldsReporter.forgetLastMessage();
      focusReporter.forgetLastMessage();
      reportFields();
      reportFocus();
      reportSelection();
    },
    scrollToFocusedField: scrollToField,
    getClosedShadowHost: () => closedShadowHost,
    addClosedShadowRoot(host, shadowRoot) {
      closedShadowRoots.set(host, shadowRoot);
      watchShadowRoot(shadowRoot);
      scheduleFocusReport();
      scheduleFieldsReport();
    },
    moveFieldSelection(startDelta, endDelta) {
      const field = getFocusedField();
      if (!field) return;
      const selection = describeField(field);
      const [start, end] = [Math.max(selection.start + startDelta, 0), Math.max(selection.end + endDelta, 0)];
      if (isTextField(field)) {
        if (field.selectionStart !== null) field.setSelectionRange(start, end);
        else if (start === 0 && end >= field.value.length) field.select();
        return;
      }
      const editContext = getEditContext(field);
      if (editContext) {
        editContext.updateSelection(start, end);
        return;
      }
      const node = page.getSelection()?.anchorNode;
      if (!(node instanceof Text)) return;
      page.getSelection()?.setBaseAndExtent(node, Math.min(start, node.length), node, Math.min(end, node.length));
    },
    blurFocusedElement() {
      const element = getActiveElement();
      if (element instanceof HTMLElement) unclobber(element).blur();
    },
    pasteOrReturnHostStep(text, html) {
      const field = getFocusedField();
      // Lets the engine paste several lines, as it types each of them separately, which takes seconds for thousands.
      // Fields with a single line, such as those for passwords, and editors that draw their own text are always quick.
      const isSlowToType =
        text.includes("\n") && field && !(field instanceof HTMLInputElement) && !getEditContext(field);
      if (isSlowToType || (html !== null && !isTextField(field))) {
        if (html !== "") fillClipboard(text, html);
        return "whole";
      }
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", text);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true });
      return unclobber(getActiveElement() ?? page.body).dispatchEvent(event) ? "text" : "done";
    },
  };
}
