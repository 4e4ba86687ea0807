import "./toasts.css";
import { makeAutoObservable, observableRef } from "mobx";
import { observer } from "mobx-react-lite";
import { type CSSProperties, isValidElement, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { find } from "../../config/registry.ts";
import { layoutPart, layoutPartSelector } from "../../utils/layout_parts.ts";
import { cssColor } from "../../utils/stored_color.ts";
import { isOverBy, type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { browserBarsBelow } from "../webviews/screen/sizes.ts";
import { Guard } from "./guard.tsx";
import { dialogPlace } from "./theme.ts";
import { useWipe } from "./use_wipe.ts";

interface Toast extends ToastRequest {
  id: number;
  isLeaving: boolean;
}

/** As many as can be read; what has buttons or waits for its end stays beside them. */
const mostPassing = 3;
const leavingMs = 200;

class ToastList {
  /** The newest is the last. */
  shown: readonly Toast[] = [];
  private _ids = 0;

  constructor() {
    makeAutoObservable(this, { shown: observableRef }, { autoBind: true });
  }

  /** Returns how to close it. */
  add(request: ToastRequest): () => void {
    const id = ++this._ids;
    // Said again, it is no second message.
    const isAgain = (one: Toast) => isPassing(one) && one.text === request.text && one.title === request.title;
    const others = this.shown.filter((one) => !isAgain(one) && !isOverBy(request, one));
    this.shown = [...others, { ...request, id, isLeaving: false }];
    for (const old of this.shown.filter(isPassing).slice(0, -mostPassing)) this.close(old.id);
    if (request.seconds !== null) this._closeLater(id, (request.seconds ?? 3) * 1000);
    return () => this.close(id);
  }

  close(id: number) {
    if (!this.shown.some((one) => one.id === id && !one.isLeaving)) return;
    this.shown = this.shown.map((one) => (one.id === id ? { ...one, isLeaving: true } : one));
    setTimeout(() => this._remove(id), leavingMs);
  }
  closeAll() {
    for (const { id } of this.shown) this.close(id);
  }
  /** But for those that wait for the player. */
  closePassing() {
    for (const { id, seconds } of this.shown) if (seconds !== null) this.close(id);
  }

  private _remove(id: number) {
    this.shown = this.shown.filter((one) => one.id !== id);
  }

  /** What comes up while the page is hidden waits for the player. */
  private _closeLater(id: number, ms: number) {
    setTimeout(() => {
      if (!document.hidden) this.close(id);
      else document.addEventListener("visibilitychange", () => this._closeLater(id, ms), { once: true });
    }, ms);
  }
}

const isPassing = ({ seconds, action, content, isLeaving }: Toast) =>
  seconds !== null && !action && !content && !isLeaving;

const toasts = new ToastList();
export const drawToast = toasts.add;
export const dismissToasts = toasts.closeAll;
export const dismissPassingToasts = toasts.closePassing;

/** Beside the app: an open dialog hides the rest of that from screen readers. */
const Toasts = () =>
  createPortal(
    <>
      <Stacks />
      <TopStack />
    </>,
    document.body,
  );

/** Where the toasts appear: above the bars, in the middle of what they speak of. */
const Stacks = observer(() => {
  const browser = find("WebViewProvider");
  const shown = toasts.shown.filter(({ atTop }) => !atTop);
  if (!browser?.webViewSplitActive) return <Stack list={shown} side="0 0" />;
  const [left, right] = ["0 50%", "50% 0"] as const;
  const isLeft = browser.splitScreenPosition === "left";
  return (
    <>
      <Stack list={shown.filter(({ ofBrowser }) => !ofBrowser)} side={isLeft ? right : left} />
      <Stack list={shown.filter(({ ofBrowser }) => ofBrowser)} side={isLeft ? left : right} />
    </>
  );
});
export default Toasts;

const TopStack = observer(() => (
  <div className="k-toasts k-at-top" {...layoutPart("movingItems")}>
    {toasts.shown.filter(({ atTop }) => atTop).map(drawn)}
  </div>
));

/** The bars of the app's own pages. */
const appBarsBelow = 50;
/** What phones without a button keep free at their lower edge: all bars stand above it. */
const edgeBelow = () =>
  Number.parseFloat(getComputedStyle(document.documentElement).getPropertyValue("--inset-bottom")) || 0;
const gap = 8;
/** As in the styles. */
const glideMs = 200;
/** What the player is likely to need next: in dialogs, and wherever a view says so of itself. */
const keptFree = `.MuiDialogActions-root, .MuiDialog-root :is(input, textarea):focus, ${layoutPartSelector("uncoveredButtons")}`;

/** Lifts the toasts over the buttons that they would cover. */
function settle(stack: HTMLElement) {
  const { left, right } = stack.getBoundingClientRect();
  // Its own height still grows when a toast has just come.
  const height = Array.from(stack.children, (one) => one.clientHeight + gap).reduce((sum, one) => sum + one, gap);
  // The notice that nothing can be stored takes its room from the app.
  const floor =
    document.querySelector(layoutPartSelector("storageNotice"))?.getBoundingClientRect().top ?? window.innerHeight;
  const lowest = floor - edgeBelow() - Math.max(appBarsBelow, browserBarsBelow());
  const inTheWay = [...document.querySelectorAll(keptFree)]
    // A section keeps its open filters while a page lies over it.
    .filter((one) => one.checkVisibility() && !one.closest("[inert]"))
    .map((one) => one.getBoundingClientRect())
    .filter((one) => one.left < right && one.right > left)
    .sort((one, other) => other.bottom - one.bottom);
  const end = inTheWay.reduce((end, { top, bottom }) => (top < end && bottom > end - height ? top : end), lowest);
  // Browsers round parts of a pixel: the style would read otherwise than it was written.
  const bottom = `${Math.ceil(window.innerHeight - Math.max(end, height))}px`;
  if (stack.style.bottom === bottom) return;
  if (stack.style.bottom) stack.dataset.glides = "";
  stack.style.bottom = bottom;
  // A later way has its own end.
  const rest = () => stack.style.bottom === bottom && delete stack.dataset.glides;
  setTimeout(rest, glideMs);
}

const Stack = observer(({ list, side }: { list: readonly Toast[]; side: string }) => {
  const stack = useRef<HTMLDivElement>(null);
  const isEmpty = list.length === 0;
  const hasMenu = find("WebViewProvider")?.verticalMenuIsOpen;
  useLayoutEffect(() => {
    if (isEmpty) return;
    const follow = () => stack.current && settle(stack.current);
    const watch = new MutationObserver(follow);
    watch.observe(dialogPlace(), { childList: true });
    window.addEventListener("resize", follow);
    document.addEventListener("focusin", follow);
    // The filters of a list glide in and out below it. What is taken away on its way out tells no end.
    const glides = ["transitionend", "transitioncancel"] as const;
    for (const end of glides) document.addEventListener(end, follow);
    return () => {
      watch.disconnect();
      document.removeEventListener("focusin", follow);
      for (const end of glides) document.removeEventListener(end, follow);
      window.removeEventListener("resize", follow);
    };
  }, [isEmpty]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the browser's menu takes their place
  useLayoutEffect(() => {
    if (list.length > 0) settle(stack.current!);
  }, [list, hasMenu]);
  return (
    // Of a message that brings a live region of its own many screen readers tell nothing.
    <div
      ref={stack}
      className="k-toasts"
      {...layoutPart("movingItems")}
      aria-live="polite"
      style={{ insetInline: side }}
    >
      {list.map(drawn)}
    </div>
  );
});

const drawn = (toast: Toast) => (
  <div key={toast.id} className={toast.isLeaving ? "leaving" : undefined}>
    <View {...toast} />
  </div>
);

function View(toast: Toast) {
  const { id, text, title, color, textColor, borderColor, content, action, closesOnTap = true } = toast;
  // A link may be an image's whole content, and pages write what they like: none of it covers the screen.
  const { mostLines = 16 } = toast;
  const close = () => closesOnTap && toasts.close(id);
  const wipe = useWipe(close);
  if (isValidElement(content)) {
    return (
      <Guard name="toast" fallback={() => <div className="k-toast">{text}</div>}>
        {content}
      </Guard>
    );
  }
  const style = {
    "--c": cssColor(color ?? toastColors.grey),
    color: textColor === undefined ? undefined : cssColor(textColor),
    border: borderColor === undefined ? undefined : `2px solid ${cssColor(borderColor)}`,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: it goes by itself, too
    <div
      className={isPassing(toast) ? "k-toast k-passing" : "k-toast"}
      role="status"
      style={style}
      onClick={close}
      {...wipe}
    >
      <p className="k-clamp" style={{ "--lines": mostLines } as CSSProperties}>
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
