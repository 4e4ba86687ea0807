import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Reports the shape of the mouse pointer, and the tooltip of the element on which the mouse rests. Also lets the web page
 * handle the wheel while Ctrl is down.
 */
export function handleMousePointer({
  sendMessage,
  listen,
  isEditable,
  toDocumentPoint,
  unclobber,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "dispatchCtrlWheel"> {
  const page = unclobber(document);
  const tooltipDelayMs = 500;
  const maxTooltipLength = 1000;
  /** Leaves room for small images in the value. */
  const maxCursorLength = 100_000;
  /** Size in pixels of the corner by which the user can resize an element. */
  const resizeCornerSize = 15;

  /** Returns whether the point is on text directly in this element, not beside the text or between its lines. */
  const isOnText = (element: Element, x: number, y: number, shadowRoots: ShadowRoot[]) => {
    const caret = page.caretPositionFromPoint(x, y, { shadowRoots });
    const textNode = caret?.offsetNode;
    if (!(textNode instanceof Text) || textNode.parentNode !== element) return false;
    const range = new Range();
    range.setStart(textNode, Math.max(caret!.offset - 1, 0));
    range.setEnd(textNode, Math.min(caret!.offset + 1, textNode.length));
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
    );
  };
  /** Returns the cursor for the scroll bars and the resizable corner of an element. Undefined: the point is on neither. */
  const findEdgeCursor = (element: Element, x: number, y: number, resize: string) => {
    const { clientLeft, clientTop, clientWidth, clientHeight } = unclobber(element);
    const { left, right, top, bottom } = unclobber(element).getBoundingClientRect();
    if (resize !== "none" && right - x < resizeCornerSize && bottom - y < resizeCornerSize)
      return resize === "vertical" ? "ns-resize" : resize === "horizontal" ? "ew-resize" : "nwse-resize";
    const isOnScrollBar =
      (x > left + clientLeft + clientWidth + 1 && x < right - clientLeft) ||
      (y > top + clientTop + clientHeight + 1 && y < bottom - clientTop);
    return isOnScrollBar ? "default" : undefined;
  };

  let lastCursor = "";
  /** Returns the cursor that a desktop browser would show. */
  const findCursor = (event: MouseEvent) => {
    const path = event.composedPath();
    const element = path[0];
    if (!(element instanceof Element)) return "default";
    const { clientX: x, clientY: y, buttons } = event;
    const { cursor, userSelect, resize, overflowX } = getComputedStyle(element);
    const edgeCursor = overflowX === "visible" ? undefined : findEdgeCursor(element, x, y, resize);
    if (edgeCursor || cursor !== "auto") return edgeCursor ?? cursor;
    // Keeps the text cursor while the user selects text.
    if (buttons === 1 && lastCursor === "text") return lastCursor;
    const shadowRoots = path.filter((target) => target instanceof ShadowRoot);
    const isSelectableText = () => userSelect !== "none" && isOnText(element, x, y, shadowRoots);
    return isEditable(element) || isSelectableText() ? "text" : "default";
  };

  /** Returns the tooltip of the element or of the nearest one around it. */
  const findTooltip = (start: Element): string => {
    for (let node: ParentNode | null = start; node; node = unclobber(node).parentNode) {
      if (node instanceof ShadowRoot) node = node.host;
      if (!(node instanceof Element)) break;
      const svgTitle =
        node instanceof SVGElement && [...node.children].find((child) => child instanceof SVGTitleElement);
      const title = svgTitle ? svgTitle.textContent : unclobber(node).getAttribute("title");
      if (title !== null) return title.trim().slice(0, maxTooltipLength);
    }
    // Explains what is wrong with a field.
    const isValidated = start instanceof HTMLInputElement && !(start.form && unclobber(start.form).noValidate);
    return isValidated ? start.validationMessage : "";
  };
  let tooltipTimer: ReturnType<typeof setTimeout> | undefined;
  let shownTooltip = "";
  const showTooltip = (text: string) => {
    clearTimeout(tooltipTimer);
    if (text !== shownTooltip) sendMessage({ is: "tooltip", text });
    shownTooltip = text;
  };

  const onMouseEvent = (event: MouseEvent & { sourceCapabilities?: { firesTouchEvents: boolean } | null }) => {
    // Skips the mouse events that follow a tap.
    if (!event.isTrusted || event.sourceCapabilities?.firesTouchEvents) return;
    const { type, relatedTarget } = event;
    const newCursor = findCursor(event).slice(0, maxCursorLength);
    // Reports the shape again when the pointer returns from outside or from a frame, where the shape may have changed.
    const hasReturned = type === "mouseover" && (relatedTarget === null || relatedTarget instanceof HTMLIFrameElement);
    if (hasReturned || newCursor !== lastCursor) sendMessage({ is: "cursor", cursor: newCursor });
    lastCursor = newCursor;

    const element = event.composedPath()[0];
    const isSameTooltip = () => element instanceof Element && findTooltip(element) === shownTooltip;
    if (type === "mousedown" || (type === "mouseover" && shownTooltip && !isSameTooltip())) showTooltip("");
    clearTimeout(tooltipTimer);
    // Reads the tooltip only after the delay, as many web pages replace it by one of their own.
    if (type === "mousemove" && event.buttons === 0 && element instanceof Element)
      tooltipTimer = setTimeout(() => showTooltip(findTooltip(element)), tooltipDelayMs);
  };
  for (const type of ["mouseover", "mousemove", "mousedown", "mouseup"] as const) listen(type, onMouseEvent);
  listen("keydown", () => showTooltip(""));
  listen("mouseout", ({ relatedTarget }) => {
    if (!relatedTarget) showTooltip("");
  });

  return {
    dispatchCtrlWheel(x, y, deltaX, deltaY) {
      const [clientX, clientY] = toDocumentPoint(x, y);
      const details = { clientX, clientY, deltaX, deltaY, ctrlKey: true };
      const event = new WheelEvent("wheel", { ...details, bubbles: true, cancelable: true, composed: true });
      page.elementFromPoint(clientX, clientY)?.dispatchEvent(event);
      return event.defaultPrevented;
    },
  };
}
