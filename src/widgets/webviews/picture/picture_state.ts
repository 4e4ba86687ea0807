import { makeAutoObservable, observableRef } from "mobx";
import {
  type Field,
  fieldPlace,
  type PictureNews,
  type Rect,
  type Seen,
  type TouchPoint,
} from "../../../platform/picture_wire.ts";
import { platform } from "../../../platform/platform.ts";
import type { HitResult } from "../../../platform/web_views.ts";
import { getPendingUrl, isNavigationPending } from "../../../providers/web_view/web_view_controller.ts";
import { readClipboard } from "../../../services/read_clipboard.ts";
import { findTopLayer } from "../../../utils/back_gesture.ts";
import { isResultOfUserAction } from "../../../utils/last_action.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { type Drawn, PicturePlace, type PlaceRequest } from "./picture_line.ts";
import { modifiersOf, Typing } from "./typing.ts";

type NewsOf<I extends PictureNews["is"]> = Extract<PictureNews, { is: I }>;

interface PictureOptions {
  /** Id of the web view. */
  id: string;
  pullToRefresh: boolean;
  /** Whether the web page gets keys that no element of the app has received. */
  takesKeys: boolean;
  /** Returns the name of the attack target whose page has this URL. Null for other pages. */
  nameOf?(url: string): string | null;
  onRefresh(): void;
  /** Called after a long press on a link or an image. */
  onHeld(hit: HitResult, at: { x: number; y: number }): void;
}

type PrivateFields =
  | "_element"
  | "_canvas"
  | "_place"
  | "_typing"
  | "_shown"
  | "_sentShow"
  | "_fields"
  | "_drawn"
  | "_seen"
  | "_coming"
  | "_saidMissedAt"
  | "_top"
  | "_movedAt"
  | "_copied"
  | "_fingers"
  | "_touch"
  | "_holdTimer"
  | "_stopListening"
  | "_stopDrag";

const holdMs = 500;
const slop = 10;
/** Maximum time to wait for the selected text after "Copy". */
const copyMs = 3000;
/** Duration of the message that a press has missed. */
const missedMs = 2000;
/** Time that a user needs to aim. After the picture has moved, presses within this time don't count. */
const aimMs = 250;
/** How far the user has to pull the page down to refresh it, in pixels. */
export const pullTrigger = 100;

const scrolling = /^(Page(Up|Down)|Home|End|Arrow(Up|Down))$/;
const buttonNames = ["left", "middle", "right", "back", "forward"] as const;

/** Shows one web view in an element, and sends it the touches, clicks and keys of the user. */
export class PictureState {
  options: PictureOptions;
  selection: NewsOf<"selection">["selection"] = null;
  list: NewsOf<"list"> | null = null;
  picker: NewsOf<"picker"> | null = null;
  /** How far the user has pulled the page down, in pixels. */
  pulled = 0;
  drawnOnce = false;
  /** Whether the app is navigating the web page to another document. */
  private _isLed = false;

  private _element: HTMLElement | null = null;
  private _canvas: HTMLCanvasElement | null = null;
  private _place: PicturePlace | null = null;
  private _typing: Typing | null = null;
  private _shown = false;
  private _sentShow = "";
  private _fields: { fields: Field[]; scrollX: number; scrollY: number } = { fields: [], scrollX: 0, scrollY: 0 };
  private _drawn: Drawn | null = null;
  private _seen: Seen = { picture: 0, document: 0 };
  /** The next document. It counts as shown once its first picture is drawn. */
  private _coming: NewsOf<"document"> | null = null;
  private _saidMissedAt = Number.NEGATIVE_INFINITY;
  /** The picture's distance from the top of the window, and when it last changed without a user action. */
  private _top: number | undefined;
  private _movedAt = Number.NEGATIVE_INFINITY;
  /** Receives the text that the user copies from the web page. Null while nothing is being copied. */
  private _copied: ((text: string) => void) | null = null;

  private readonly _fingers = new Map<number, TouchPoint>();
  /** The current touch, from the first finger down to the last finger up. */
  private _touch = { x: 0, y: 0, time: 0, moved: false, rested: false, taken: false, several: false, mayPull: false };
  private _holdTimer = 0;
  private _stopListening: (() => void)[] = [];
  private _stopDrag: () => void = () => undefined;

  constructor(options: PictureOptions) {
    this.options = options;
    // Observes only values that are drawn over the web page, as the others change with every movement of a finger.
    makeAutoObservable<PictureState, PrivateFields>(
      this,
      {
        options: false,
        selection: observableRef,
        list: observableRef,
        picker: observableRef,
        _element: false,
        _canvas: false,
        _place: false,
        _typing: false,
        _shown: false,
        _sentShow: false,
        _fields: false,
        _drawn: false,
        _seen: false,
        _coming: false,
        _saidMissedAt: false,
        _top: false,
        _movedAt: false,
        _copied: false,
        _fingers: false,
        _touch: false,
        _holdTimer: false,
        _stopListening: false,
        _stopDrag: false,
      },
      { autoBind: true },
    );
  }

  /** Shows the web view in this element. Returns a function that removes it. */
  attach(element: HTMLElement): () => void {
    this._element = element;
    const canvas = document.createElement("canvas");
    canvas.style.cssText = "position:absolute;left:0;top:0;display:block;touch-action:none";
    // Without a click listener, browsers treat a tap near a button as a tap on the button, e.g. on "Cut" above a field.
    canvas.addEventListener("click", () => undefined);
    element.prepend(canvas);
    this._canvas = canvas;
    this._place = new PicturePlace(canvas, {
      news: this._news,
      drawn: this._wasDrawn,
      connected: this._connected,
    });
    this._typing = new Typing(element, this.send);

    const listen = (type: string, handler: (event: never) => void, on: EventTarget = element) => {
      on.addEventListener(type, handler as EventListener, { passive: false });
      this._stopListening.push(() => on.removeEventListener(type, handler as EventListener));
    };
    listen("touchstart", this._touchStart);
    listen("touchmove", this._touchMove);
    listen("touchend", this._touchEnd);
    listen("touchcancel", this._touchCancel);
    listen("mousedown", this._mouseDown);
    listen("mousemove", this._mouseMove);
    listen("wheel", this._wheel);
    listen("contextmenu", this._contextMenu);
    listen("keydown", this._keyDown, window);

    const observer = new ResizeObserver(() => {
      this._followPlace();
      this._sendShow();
    });
    observer.observe(element);
    const detached = new AbortController();
    this._followRatio(detached.signal);
    this._stopListening.push(() => {
      observer.disconnect();
      detached.abort();
    });
    if (this._shown) this._sendShow();

    return () => {
      for (const stop of this._stopListening) stop();
      this._stopListening = [];
      this._stopDrag();
      window.clearTimeout(this._holdTimer);
      this._typing?.dispose();
      this._place?.close();
      canvas.remove();
      this._sentShow = "";
      this._element = null;
      this._canvas = null;
      this._typing = null;
      this._place = null;
      this._seen = { picture: 0, document: 0 };
      this._isLed = false;
      this.drawnOnce = false;
    };
  }

  /** Whether the web page is being replaced by another document. Until then, only scrolling has an effect. */
  get isLeft(): boolean {
    return this._isLed || isNavigationPending(this.options.id);
  }
  /** Name or address of the page that is loading. Null if the app isn't opening another page. */
  get comes(): string | null {
    const url = getPendingUrl(this.options.id);
    // Removes the query and fragment, which may log the player in.
    return url && (this.options.nameOf?.(url) ?? url.replace(/^https?:\/\/(www\.)?|[?#].*$/g, ""));
  }

  send(request: PlaceRequest) {
    const { picture, document } = this._seen;
    const isOff = isNavigationPending(this.options.id) || performance.now() - this._movedAt < aimMs;
    const seen = { picture: isOff ? 0 : picture, document };
    this._place?.send(/^(show|hide)$/.test(request.is) ? request : { seen, ...request });
    if (request.is === "copy") unawaited(this._keep(this._selectedText()), "copy");
  }

  private _selectedText(): Promise<string> {
    return new Promise((done, fail) => {
      const take = (text: string) => {
        this._copied = null;
        if (text) done(text);
        else fail(new Error("nothing is selected"));
      };
      this._copied = take;
      window.setTimeout(() => this._copied === take && take(""), copyMs);
    });
  }

  /** Sets whether the user sees the web view, which gets pictures only then. */
  show(yes: boolean) {
    if (yes === this._shown) return;
    this._shown = yes;
    if (yes) {
      this._sendShow();
      return;
    }
    this.selection = null;
    this._typing?.leave();
    this._sentShow = "";
    this.send({ is: "hide" });
  }

  private _sendShow() {
    const width = Math.round(this._element?.clientWidth ?? 0);
    const height = Math.round(this._element?.clientHeight ?? 0);
    if (!this._shown || width === 0 || height === 0) return;
    const show = { is: "show", id: this.options.id, width, height, ratio: window.devicePixelRatio } as const;
    if (JSON.stringify(show) === this._sentShow) return;
    this._sentShow = JSON.stringify(show);
    this.send(show);
  }

  private _followPlace() {
    const { top = 0, height = 0 } = this._element?.getBoundingClientRect() ?? {};
    if (height === 0) return;
    if (this._top !== undefined && this._top !== top && !isResultOfUserAction()) this._movedAt = performance.now();
    this._top = top;
  }

  /**
   * Watches the pixel ratio of the screen. On another monitor, the size may stay the same while the pictures have to be
   * sharper.
   */
  private _followRatio(signal: AbortSignal) {
    const changed = () => {
      this._sendShow();
      this._followRatio(signal);
    };
    const present = matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    present.addEventListener("change", changed, { once: true, signal });
  }

  private _wasDrawn(picture: Drawn) {
    // Sets only the width. The height follows from the proportions of the picture, which the browser draws a little
    // later.
    if (this._canvas) this._canvas.style.width = `${picture.width}px`;
    this._drawn = picture;
    this._seen.picture = picture.picture;
    this._meetDocument();
    this.drawnOnce = true;
  }

  /** Resets the picture number, as each connection counts its pictures from the beginning. */
  private _connected() {
    this._seen.picture = 0;
    this._coming = null;
  }

  private _meetDocument() {
    const { _coming: coming, _seen: seen } = this;
    if (!coming || seen.picture < coming.from) return;
    this._coming = null;
    seen.document = coming.document;
    this._isLed = coming.isLed;
  }

  /**
   * Reports a press that had no effect. Stays silent if the press stopped a scrolling page, or if another page is
   * already loading.
   */
  private _onMissed({ isScrolling }: NewsOf<"missed">) {
    this._typing?.missed();
    const now = performance.now();
    if (isScrolling || this.isLeft || !this.drawnOnce || now - this._saidMissedAt < missedMs) return;
    this._saidMissedAt = now;
    showBrowserToast({ text: "The page has just changed there. Try again", seconds: missedMs / 1000 });
  }

  private _news(news: PictureNews) {
    if (news.is === "fields") this._fields = news;
    else if (news.is === "focus") this._typing?.follow(news.field, news.turn);
    else if (news.is === "list") this.list = news;
    else if (news.is === "picker") this.picker = news;
    else if (news.is === "missed") this._onMissed(news);
    else if (news.is === "led") this._isLed = news.yes;
    else if (news.is === "document") {
      this._coming = news;
      this._meetDocument();
    } else if (news.is === "selection") this.selection = news.selection;
    else if (news.is === "cursor" && this._canvas) this._canvas.style.cursor = news.cursor;
    else if (news.is === "pull") this._touch.mayPull = this._fingers.size === 1;
    else if (news.is === "copied") {
      if (this._copied) this._copied(news.text);
      else if (news.text) unawaited(this._keep(news.text), "copy");
    } else if (news.is === "listGone") {
      this.list = null;
      this.picker = null;
    } else if (news.is === "held") {
      if (news.takes) platform().hand.vibrate([0, 10]);
      if (news.hit.type !== 0) this.options.onHeld(news.hit, { x: news.x, y: news.y });
    }
  }

  private async _keep(text: string | Promise<string>) {
    await platform().hand.copy(text);
    showBrowserToast({ text: "Copied!", seconds: 1 });
  }

  async paste() {
    // Remembers what the user sees now, as the browser may first ask for permission, and the page may change meanwhile.
    const seen = { ...this._seen };
    const text = await readClipboard();
    if (text) this.send({ is: "paste", text, seen });
  }

  chooseFromList(chosen: number[] | null) {
    if (this.list) this.send({ is: "listDone", list: this.list.list, chosen });
    this.list = null;
  }

  pick(value: string | null) {
    if (this.picker) this.send({ is: "pickerDone", picker: this.picker.picker, value });
    this.picker = null;
  }

  private _at(event: { clientX: number; clientY: number }) {
    const box = this._element?.getBoundingClientRect();
    return { x: event.clientX - (box?.left ?? 0), y: event.clientY - (box?.top ?? 0) };
  }

  // Fingers

  private _sendTouch(type: "start" | "move" | "end" | "cancel", time = performance.now()) {
    this.send({ is: "touch", type, points: type === "cancel" ? [] : [...this._fingers.values()], time });
  }

  private _freeNumber() {
    const used = new Set([...this._fingers.values()].map((finger) => finger.id));
    return [0, 1, 2, 3, 4].find((id) => !used.has(id));
  }

  private _touchStart(event: TouchEvent) {
    // Prevents the browser from treating a quick touch on a handle as scrolling, which would swallow the next tap.
    if (event.target instanceof Element && event.target.matches(".k-edge")) event.preventDefault();
    if (!this._isOnPage(event)) return;
    // Prevents the browser from scrolling the app and from sending the same touch again as a mouse event.
    event.preventDefault();
    this._typing?.hurry();
    if (this._typing) this._typing.byTouch = true;
    const isFirst = this._fingers.size === 0;
    for (const touch of event.changedTouches) {
      const id = this._freeNumber();
      if (id !== undefined) this._fingers.set(touch.identifier, { id, ...this._at(touch) });
    }
    window.clearTimeout(this._holdTimer);
    if (isFirst) {
      const [first] = this._fingers.values();
      const { x, y } = first ?? { x: 0, y: 0 };
      const nothingYet = { moved: false, rested: false, taken: false, several: false, mayPull: false };
      this._touch = { x, y, time: event.timeStamp, ...nothingYet };
    }
    if (this._fingers.size > 1) this._touch.several = true;
    else this._holdTimer = window.setTimeout(this._held, holdMs);
    if (!this._touch.taken) this._sendTouch("start", event.timeStamp);
  }

  private _touchMove(event: TouchEvent) {
    if (this._fingers.size === 0) return;
    event.preventDefault();
    for (const touch of event.changedTouches) {
      const finger = this._fingers.get(touch.identifier);
      if (finger) Object.assign(finger, this._at(touch));
    }
    const [first] = this._fingers.values();
    const now = this._touch;
    if (!first) return;
    const x = first.x - now.x;
    const y = first.y - now.y;
    if (!now.moved && Math.hypot(x, y) > slop) {
      now.moved = true;
      window.clearTimeout(this._holdTimer);
    }
    if (this.pulled > 0) {
      this.pulled = Math.max(y - slop, 0.1);
      return;
    }
    if (now.taken) return;
    const pulls = this.options.pullToRefresh && now.mayPull && !now.several && !now.rested;
    if (pulls && now.moved && y > slop && y > Math.abs(x) * 1.5) {
      now.taken = true;
      this._sendTouch("cancel");
      this.pulled = Math.max(y - slop, 0.1);
      return;
    }
    this._sendTouch("move", event.timeStamp);
  }

  private _touchEnd(event: TouchEvent) {
    if (this._fingers.size === 0) return;
    event.preventDefault();
    window.clearTimeout(this._holdTimer);
    for (const touch of event.changedTouches) this._fingers.delete(touch.identifier);
    const now = this._touch;
    if (this.pulled > 0) {
      if (this.pulled >= pullTrigger) this.options.onRefresh();
      this.pulled = 0;
    }
    if (now.taken) return;
    const wasStill = !now.moved && !now.several && this._fingers.size === 0;
    // On a busy device, the end of a touch may be reported before the timer for the long press fires.
    if (wasStill && !now.rested && event.timeStamp - now.time >= holdMs) this._held();
    this._sendTouch("end", now.rested ? Math.max(event.timeStamp, now.time + holdMs + 1) : event.timeStamp);
    if (wasStill && !now.rested) this._tapped(now);
  }

  private _touchCancel(event: TouchEvent) {
    if (this._fingers.size === 0) return;
    window.clearTimeout(this._holdTimer);
    for (const touch of event.changedTouches) this._fingers.delete(touch.identifier);
    this.pulled = 0;
    if (!this._touch.taken) this._sendTouch("cancel");
    this._touch.taken = true;
  }

  /**
   * Opens the phone's keyboard if the tap hit a text field. Phones open it only during the tap, and only for a field of
   * the app.
   */
  private _tapped({ x, y }: { x: number; y: number }) {
    if (!this._drawn) return;
    const inside = (place: Rect) =>
      x >= place.x && y >= place.y && x <= place.x + place.width && y <= place.y + place.height;
    for (const field of this._fields.fields) {
      const place = fieldPlace(field, this._fields, this._drawn);
      if (inside(place)) {
        this._typing?.openFor(field, place);
        return;
      }
    }
  }

  /**
   * Reports a long press to the web page. The page decides whether a menu opens; otherwise it keeps the finger, e.g. to
   * draw.
   */
  private _held() {
    const { x, y } = this._touch;
    this._touch.rested = true;
    this.send({ is: "hold", x, y });
  }

  /** Moves one end of the selected text to a point in the window. */
  dragEdge(edge: "start" | "end", event: { clientX: number; clientY: number }) {
    this.send({ is: "select", edge, ...this._at(event) });
  }

  /**
   * Sends keys to the web page if no element of the app needs them, so that the user can scroll right after opening a
   * page.
   */
  private _keyDown(event: KeyboardEvent) {
    const { target, key, altKey, ctrlKey, metaKey, defaultPrevented } = event;
    if (!this._shown || !this.options.takesKeys || defaultPrevented || altKey || ctrlKey || metaKey || findTopLayer())
      return;
    // Leaves Tab and Escape to the app. While a button in the browser's bars has the focus, only scrolling keys go to
    // the web page.
    const isOnBar = target instanceof HTMLButtonElement && !target.closest(".k-panels");
    const isFree = target === document.body ? !/^(Tab|Escape|Shift)$/.test(key) : isOnBar && scrolling.test(key);
    if (isFree) this._typing?.take(event);
  }

  // Mouse

  private _sendMouse(type: "move" | "down" | "up", event: MouseEvent) {
    this.send({
      is: "mouse",
      type,
      ...this._at(event),
      button: type === "move" ? "none" : (buttonNames[event.button] ?? "none"),
      buttons: event.buttons,
      clicks: type === "move" ? 0 : Math.max(event.detail, 1),
      modifiers: modifiersOf(event),
    });
  }

  private _mouseDown(event: MouseEvent) {
    if (!this._isOnPage(event)) return;
    event.preventDefault();
    this._typing?.hurry();
    if (this._typing) this._typing.byTouch = false;
    this._typing?.takeKeys();
    this._sendMouse("down", event);
    // Follows the mouse in the whole window until the button is released, as a drag may leave the picture.
    this._stopDrag();
    const move = (later: MouseEvent) => this._sendMouse("move", later);
    const up = (later: MouseEvent) => {
      this._sendMouse("up", later);
      if (later.buttons === 0) this._stopDrag();
    };
    this._stopDrag = () => {
      window.removeEventListener("mousemove", move);
      window.removeEventListener("mouseup", up);
    };
    window.addEventListener("mousemove", move);
    window.addEventListener("mouseup", up);
  }

  private _mouseMove(event: MouseEvent) {
    if (event.buttons === 0 && this._isOnPage(event)) this._sendMouse("move", event);
  }

  /** Treats a right click like a long press. */
  private _contextMenu(event: PointerEvent) {
    event.preventDefault();
    if (event.pointerType === "touch" || !this._isOnPage(event)) return;
    this.send({ is: "hold", byMouse: true, ...this._at(event) });
  }

  /** Whether the event is on the picture itself, not on a selection handle or menu over it. */
  private _isOnPage(event: Event) {
    return event.target === this._canvas || event.target === this._element;
  }

  private _wheel(event: WheelEvent) {
    event.preventDefault();
    const unit = event.deltaMode === 1 ? 40 : event.deltaMode === 2 ? 600 : 1;
    this.send({
      is: "wheel",
      ...this._at(event),
      deltaX: event.deltaX * unit,
      deltaY: event.deltaY * unit,
      modifiers: modifiersOf(event),
    });
  }
}
