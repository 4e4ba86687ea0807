import "./toasts.css";
import { makeAutoObservable, observableRef } from "mobx";
import { observer } from "mobx-react-lite";
import { type CSSProperties, isValidElement, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { find } from "../../config/registry.ts";
import { getLayoutPartAttribute, getLayoutPartSelector } from "../../utils/layout_parts.ts";
import { minNoticeMs } from "../../utils/pause.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { isReplacementFor, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { getBottomBarsHeight } from "../webviews/screen/bar_heights.ts";
import { ErrorBoundary } from "./error_boundary.tsx";
import { keepFocus } from "./keep_focus.ts";
import { getDialogContainer } from "./theme.ts";
import { useSwipeAway } from "./use_swipe_away.ts";

interface ToastData extends ToastRequest {
  id: number;
  /**
   * How the toast disappears; undefined before. "leaving": somebody has closed it, and taps reach what lies below.
   * "expiring": its time is over, but it still takes taps, as a finger may be on its way. "fading": the same with more
   * time, for toasts with buttons.
   */
  closing?: "leaving" | "expiring" | "fading";
}

/**
 * Maximum number of plain toasts at a time. Toasts with a button, a view of their own or no time limit don't count.
 */
const maxTimedTextToasts = 3;
const closingAnimationMs = 200;

class ToastListState {
  /** Oldest first. */
  toasts: readonly ToastData[] = [];
  private _lastId = 0;

  constructor() {
    makeAutoObservable(this, { toasts: observableRef }, { autoBind: true });
  }

  /** Shows a toast and returns a function that closes it. */
  addToast(request: ToastRequest): () => void {
    const id = ++this._lastId;
    // Whether a toast already shows this text. The new toast then replaces it.
    const isDuplicate = (one: ToastData) =>
      isTimedTextToast(one) && one.text === request.text && one.title === request.title;
    const others = this.toasts.filter((one) => !isDuplicate(one) && !isReplacementFor(request, one));
    this.toasts = [...others, { ...request, id }];
    for (const old of this.toasts.filter(isTimedTextToast).slice(0, -maxTimedTextToasts)) this.closeToast(old.id);
    if (request.seconds !== null) this._scheduleClosing(id, (request.seconds ?? 3) * 1000);
    return () => this.closeToast(id);
  }

  closeToast(id: number, isTimeOver = false) {
    const toast = this.toasts.find((one) => one.id === id);
    // A toast whose time is over can still be closed.
    if (!toast || toast.closing === "leaving") return;
    const closing = !isTimeOver ? "leaving" : isTimedTextToast(toast) ? "expiring" : "fading";
    this.toasts = this.toasts.map((one) => (one === toast ? { ...one, closing } : one));
    setTimeout(() => this._removeToast(id), closing === "fading" ? minNoticeMs : closingAnimationMs);
  }
  closeAllToasts() {
    for (const { id } of this.toasts) this.closeToast(id);
  }
  /** Closes all toasts except those without a time limit. */
  closeToastsWithTimeLimit() {
    for (const { id, seconds } of this.toasts) if (seconds !== null) this.closeToast(id);
  }

  private _removeToast(id: number) {
    const removedToast = this.toasts.find((one) => one.id === id);
    this.toasts = this.toasts.filter((one) => one !== removedToast);
    removedToast?.onClosed?.();
  }

  /** Closes a toast after this time. While the app is hidden, the time starts again when the user returns. */
  private _scheduleClosing(id: number, ms: number) {
    setTimeout(() => {
      if (!document.hidden) this.closeToast(id, true);
      else document.addEventListener("visibilitychange", () => this._scheduleClosing(id, ms), { once: true });
    }, ms);
  }
}

/** Returns whether a toast is only a text that disappears by itself. */
const isTimedTextToast = ({ seconds, action, elementInsteadOfText, closing }: ToastData) =>
  seconds !== null && !action && !elementInsteadOfText && !closing;

const toastList = new ToastListState();
export const addToast = toastList.addToast;
export const closeAllToasts = toastList.closeAllToasts;
export const closeToastsWithTimeLimit = toastList.closeToastsWithTimeLimit;

/**
 * Shows the app's short messages ("toasts").
 *
 * Any code can show one with `showToast` (`src/utils/toasts.ts`), or with `showBrowserToast` for what the user does in
 * the in-app browser. A toast with a `subject` replaces an earlier one about the same subject, such as "set" and then
 * "cancelled". Toasts with `isAtTop` are for urgent news and appear at the upper edge over everything. `copyText`
 * copies a text and shows a toast with the result.
 *
 * Toasts are rendered outside of the app's root element, because an open dialog hides everything in there from screen
 * readers.
 */
const Toasts = () =>
  createPortal(
    <>
      <BottomToastStacks />
      <TopToastStack />
    </>,
    document.body,
  );

/** The toasts at the lower edge. In split screen, toasts about the browser appear on the browser's side. */
const BottomToastStacks = observer(() => {
  const browser = find("WebViewProvider");
  const lowerToasts = toastList.toasts.filter(({ isAtTop }) => !isAtTop);
  if (!browser?.webViewSplitActive) return <ToastStack toasts={lowerToasts} insetInline="0 0" />;
  const [leftHalf, rightHalf] = ["0 50%", "50% 0"] as const;
  const isBrowserLeft = browser.splitScreenPosition === "left";
  return (
    <>
      <ToastStack
        toasts={lowerToasts.filter(({ isAboutBrowser }) => !isAboutBrowser)}
        insetInline={isBrowserLeft ? rightHalf : leftHalf}
      />
      <ToastStack
        toasts={lowerToasts.filter(({ isAboutBrowser }) => isAboutBrowser)}
        insetInline={isBrowserLeft ? leftHalf : rightHalf}
      />
    </>
  );
});
export default Toasts;

const TopToastStack = observer(() => (
  <div className="k-toasts k-at-top" {...getLayoutPartAttribute("movingItems")}>
    {toastList.toasts.filter(({ isAtTop }) => isAtTop).map(renderToast)}
  </div>
));

/** Height in pixels of the bars at the lower edge of the app's own pages. */
const appBottomBarHeightPx = 50;
/** Height in pixels of the system's gesture bar on phones. The app's bars stand above it. */
const getGestureBarHeight = () =>
  Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--inset-bottom")) || 0;
const toastGapPx = 8;
/** Duration of the transition in toasts.css. */
const moveAnimationMs = 200;
/**
 * Elements that toasts must not cover: a dialog's buttons, the focused field of a dialog or web page, and whatever views
 * mark as `uncoveredButtons`. Over the focused field of a web page lies a hidden field of the app. Its `inputmode`
 * is "none" while no field of the page has the focus.
 */
const uncoveredSelector = `.MuiDialogActions-root, :is(.MuiDialog-root, .k-question, .k-picture) :is(input, textarea):focus:not([inputmode=none]), ${getLayoutPartSelector("uncoveredButtons")}`;

/**
 * Returns whether toasts of this height fit between the web page's upper edge and its focused field. Above a very tall
 * field they would cover the browser's buttons, so they cover the end of the field instead.
 */
const hasRoomAboveInPage = (field: Element, height: number) =>
  field.getBoundingClientRect().top - height >= field.closest(".k-picture")!.getBoundingClientRect().top;

/** Moves a stack of toasts up until it covers no important buttons. */
function moveAboveButtons(stack: HTMLElement) {
  // Doesn't move a button that the user is pressing. The press takes the focus from a dialog's field.
  if (stack.matches(":active")) return;
  const { left, right } = stack.getBoundingClientRect();
  // Height of all toasts together. The stack's own height is still animated when a toast has just been added.
  const height = Array.from(stack.children, (one) => one.clientHeight + toastGapPx).reduce(
    (sum, one) => sum + one,
    toastGapPx,
  );
  // Lower edge of the app, above the storage warning if that is visible.
  const appBottom =
    document.querySelector(getLayoutPartSelector("bottomNotice"))?.getBoundingClientRect().top ?? window.innerHeight;
  const lowestPosition = appBottom - getGestureBarHeight() - Math.max(appBottomBarHeightPx, getBottomBarsHeight());
  const uncoveredAreas = [...document.querySelectorAll(uncoveredSelector)]
    // Skips hidden elements, such as the filter sheet of a covered page.
    .filter((one) => one.checkVisibility() && !one.closest("[inert]"))
    .filter((one) => !one.closest(".k-picture") || hasRoomAboveInPage(one, height))
    .map((one) => one.getBoundingClientRect())
    .filter((one) => one.left < right && one.right > left)
    .sort((one, other) => other.bottom - one.bottom);
  const stackBottom = uncoveredAreas.reduce(
    (end, { top, bottom }) => (top < end && bottom > end - height ? top : end),
    lowestPosition,
  );
  // Rounds to whole pixels. Browsers round fractions, so the comparison below would always find a difference.
  const bottom = `${Math.ceil(window.innerHeight - Math.max(stackBottom, height))}px`;
  if (stack.style.bottom === bottom) return;
  if (stack.style.bottom) stack.dataset.glides = "";
  stack.style.bottom = bottom;
  // Ends the animation, unless the stack has moved on meanwhile.
  const endAnimation = () => stack.style.bottom === bottom && delete stack.dataset.glides;
  setTimeout(endAnimation, moveAnimationMs);
}

const ToastStack = observer(({ toasts, insetInline }: { toasts: readonly ToastData[]; insetInline: string }) => {
  const stackRef = useRef<HTMLDivElement>(null);
  const isStackEmpty = toasts.length === 0;
  const isBrowserMenuOpen = find("WebViewProvider")?.verticalMenuIsOpen;
  useLayoutEffect(() => {
    if (isStackEmpty) return;
    const updatePosition = () => stackRef.current && moveAboveButtons(stackRef.current);
    const dialogObserver = new MutationObserver(updatePosition);
    dialogObserver.observe(getDialogContainer(), { childList: true });
    window.addEventListener("resize", updatePosition);
    document.addEventListener("focusin", updatePosition);
    // Events after which the position is updated, because filter sheets slide in and out below the toasts. An element
    // that is removed during its transition sends `transitioncancel`.
    const transitionEvents = ["transitionend", "transitioncancel"] as const;
    for (const end of transitionEvents) document.addEventListener(end, updatePosition);
    return () => {
      dialogObserver.disconnect();
      document.removeEventListener("focusin", updatePosition);
      for (const end of transitionEvents) document.removeEventListener(end, updatePosition);
      window.removeEventListener("resize", updatePosition);
    };
  }, [isStackEmpty]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the browser's menu covers the place of the toasts
  useLayoutEffect(() => {
    if (toasts.length > 0) moveAboveButtons(stackRef.current!);
  }, [toasts, isBrowserMenuOpen]);
  return (
    // Makes the container the live region: many screen readers skip a live region that is added together with its text.
    <div
      ref={stackRef}
      className="k-toasts"
      {...getLayoutPartAttribute("movingItems")}
      aria-live="polite"
      style={{ insetInline }}
    >
      {toasts.map(renderToast)}
    </div>
  );
});

const renderToast = (toast: ToastData) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: adds no interaction
  <div key={toast.id} className={toast.closing} onMouseDown={keepFocus}>
    <ToastView {...toast} />
  </div>
);

function ToastView(toast: ToastData) {
  const { id, text, title, color, textColor, borderColor, elementInsteadOfText, action, closesOnTap = true } = toast;
  // Texts from web pages can be very long. The limit keeps them from covering the screen.
  const { maxLines = 16 } = toast;
  const closeOnTap = () => closesOnTap && toastList.closeToast(id);
  const swipeHandlers = useSwipeAway(closeOnTap);
  if (isValidElement(elementInsteadOfText)) {
    return (
      <ErrorBoundary nameInLog="toast" renderFallback={() => <div className="k-toast">{text}</div>}>
        {elementInsteadOfText}
      </ErrorBoundary>
    );
  }
  const style = {
    "--c": toCssColor(color ?? toastPalette.grey),
    color: textColor === undefined ? undefined : toCssColor(textColor),
    border: borderColor === undefined ? undefined : `2px solid ${toCssColor(borderColor)}`,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: toasts disappear without a click, too
    <div
      className={isTimedTextToast(toast) ? "k-toast k-passing" : "k-toast"}
      role="status"
      style={style}
      onClick={closeOnTap}
      {...swipeHandlers}
    >
      <p className="k-clamp" style={{ "--lines": maxLines } as CSSProperties}>
        {title && <b>{title}</b>}
        {text}
      </p>
      {action && (
        <button type="button" className="k-tap k-toast-action" onClick={action.run}>
          {action.text}
        </button>
      )}
    </div>
  );
}
