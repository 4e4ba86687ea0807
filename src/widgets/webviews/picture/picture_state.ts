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
import { isSentElsewhere, sentTo } from "../../../providers/web_view/web_view_controller.ts";
import { readClipboard } from "../../../services/read_clipboard.ts";
import { topLayer } from "../../../utils/back_gesture.ts";
import { isOwnDoing } from "../../../utils/last_deed.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { type Drawn, PicturePlace, type PlaceRequest } from "./picture_line.ts";
import { modifiersOf, Typing } from "./typing.ts";

type NewsOf<I extends PictureNews["is"]> = Extract<PictureNews, { is: I }>;

interface PictureOptions {
  /** The web view's id. */
  id: string;
  pullToRefresh: boolean;
  /** Keys that nobody else wants are for this page. */
  takesKeys: boolean;
  /** Whose page has this address, where it is somebody's. */
  nameOf?(url: string): string | null;
  onRefresh(): void;
  /** A finger rested on a link or an image. */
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
/** A page that takes longer to say what is selected gets its text to the clipboard only then. */
const copyMs = 3000;
/** How long the message stays that a press missed. */
const missedMs = 2000;
/** So long before the finger comes down the player has aimed. */
const aimMs = 250;
/** How far a pull goes before letting go refreshes. */
export const pullTrigger = 100;

const scrolling = /^(Page(Up|Down)|Home|End|Arrow(Up|Down))$/;
const buttonNames = ["left", "middle", "right", "back", "forward"] as const;

/** Shows one web view in an element and hands it the player's fingers, mouse and keys. */
export class PictureState {
  options: PictureOptions;
  selection: NewsOf<"selection">["selection"] = null;
  list: NewsOf<"list"> | null = null;
  picker: NewsOf<"picker"> | null = null;
  /** How far the player has pulled the page down, in pixels. */
  pulled = 0;
  drawnOnce = false;
  /** The app leads the page elsewhere. */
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
  /** The document that is shown from a later picture on. */
  private _coming: NewsOf<"document"> | null = null;
  private _saidMissedAt = Number.NEGATIVE_INFINITY;
  /** Where it begins in the window, and when a tool above it last moved it by itself. */
  private _top: number | undefined;
  private _movedAt = Number.NEGATIVE_INFINITY;
  /** The player copies from the page, and this takes the text. */
  private _copied: ((text: string) => void) | null = null;

  private readonly _fingers = new Map<number, TouchPoint>();
  /** From the first finger that comes down to the last one that lifts. */
  private _touch = { x: 0, y: 0, time: 0, moved: false, rested: false, taken: false, several: false, mayPull: false };
  private _holdTimer = 0;
  private _stopListening: (() => void)[] = [];
  private _stopDrag: () => void = () => undefined;

  constructor(options: PictureOptions) {
    this.options = options;
    // Only what is drawn over the page is observed; the rest changes with every move of a finger.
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

  /** Takes the element that the page fills. Returns how to let go of it. */
  attach(element: HTMLElement): () => void {
    this._element = element;
    const canvas = document.createElement("canvas");
    canvas.style.cssText = "position:absolute;left:0;top:0;display:block;touch-action:none";
    // Browsers lead a finger to a button nearby if what it hits takes no taps itself: "Cut" instead of the field above it.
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

  /** Another document is on its way: until it is there, nothing counts but scrolling. */
  get isLeft(): boolean {
    return this._isLed || isSentElsewhere(this.options.id);
  }
  /** Whom or what is coming. */
  get comes(): string | null {
    const url = sentTo(this.options.id);
    // What stands behind the path may log the player in, and isn't for everybody's eyes.
    return url && (this.options.nameOf?.(url) ?? url.replace(/^https?:\/\/(www\.)?|[?#].*$/g, ""));
  }

  send(request: PlaceRequest) {
    const { picture, document } = this._seen;
    const isOff = isSentElsewhere(this.options.id) || performance.now() - this._movedAt < aimMs;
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

  /** Whether the player sees it. Only then it is drawn. */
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
    if (this._top !== undefined && this._top !== top && !isOwnDoing()) this._movedAt = performance.now();
    this._top = top;
  }

  /** On another monitor it may keep its size, but not how sharp its pictures have to be. */
  private _followRatio(signal: AbortSignal) {
    const changed = () => {
      this._sendShow();
      this._followRatio(signal);
    };
    const present = matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    present.addEventListener("change", changed, { once: true, signal });
  }

  private _wasDrawn(picture: Drawn) {
    // Its height follows from the picture's own shape: that comes to the screen at another moment than this.
    if (this._canvas) this._canvas.style.width = `${picture.width}px`;
    this._drawn = picture;
    this._seen.picture = picture.picture;
    this._meetDocument();
    this.drawnOnce = true;
  }

  /** Each line counts its pictures anew. */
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

  /** Says that a press didn't count, unless the player stopped a scrolling page or already sees that another one comes. */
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
    // The player may be asked first, and the page go on meanwhile.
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
    // The browser would take a quick one for the start of a glide, and the next tap only for its end.
    if (event.target instanceof Element && event.target.matches(".k-edge")) event.preventDefault();
    if (!this._isOnPage(event)) return;
    // Without this the browser would scroll the app and send the same touch again as a mouse.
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
    // On a busy device the finger may be reported sooner than the timer, however long it was down, or later.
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

  /** A tap on a field opens the phone's keyboard, which it does only now and for a field of our own. */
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

  /** Whether something comes of it, the page knows: else it keeps the finger, which may hold a button or draw. */
  private _held() {
    const { x, y } = this._touch;
    this._touch.rested = true;
    this.send({ is: "hold", x, y });
  }

  /** One end of the selection is dragged to a place in the window. */
  dragEdge(edge: "start" | "end", event: { clientX: number; clientY: number }) {
    this.send({ is: "select", edge, ...this._at(event) });
  }

  /** Whoever comes to the page by a button or its address scrolls it at once. */
  private _keyDown(event: KeyboardEvent) {
    const { target, key, altKey, ctrlKey, metaKey, defaultPrevented } = event;
    if (!this._shown || !this.options.takesKeys || defaultPrevented || altKey || ctrlKey || metaKey || topLayer())
      return;
    // Tab and Escape lead through the app. To a button in the bars a key that scrolls means nothing.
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
    // What begins on the page also ends there: a drag may leave it.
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

  /** The mouse's way to what a resting finger gets. */
  private _contextMenu(event: PointerEvent) {
    event.preventDefault();
    if (event.pointerType === "touch" || !this._isOnPage(event)) return;
    this.send({ is: "hold", byMouse: true, ...this._at(event) });
  }

  /** Not on a handle or menu that lies over the page. */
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
