import { makeAutoObservable, observableRef } from "mobx";
import {
  getFieldRectAfterScroll,
  type LiveViewEvent,
  type SeenPictureAndDocumentNumbers,
  type TouchPoint,
  type VisibleTextField,
} from "../../../platform/live_view_protocol.ts";
import { platform } from "../../../platform/platform.ts";
import type { HitResult } from "../../../platform/web_views.ts";
import { getLastRequestedUrl, isNavigationPending } from "../../../providers/web_view/web_view_controller.ts";
import { readClipboardOrShowToast } from "../../../services/read_clipboard.ts";
import { findTopDialogOrMenu, isTypingText } from "../../../utils/back_gesture.ts";
import { isResultOfUserAction } from "../../../utils/last_action.ts";
import { isAppleDevice } from "../../../utils/shortcut_keys.ts";
import { isTextField } from "../../../utils/text_field.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { type DrawnPictureInfo, LiveViewClient, type RequestWithoutLiveViewNumber } from "./picture_connection.ts";
import { getModifierBits, TextInputForwarder } from "./text_input_forwarder.ts";

type LiveViewEventOf<I extends LiveViewEvent["is"]> = Extract<LiveViewEvent, { is: I }>;

interface PictureViewOptions {
  /** Id of the web view. */
  webViewId: string;
  isPullToRefreshEnabled: boolean;
  /** Returns whether the web page gets keys that no element of the app needs. Undefined: it never does. */
  acceptsUnhandledKeys?(): boolean;
  /** Returns the name of the attack target whose page has this URL. Null for other pages. */
  getAttackTargetNameByUrl?(url: string): string | null;
  onRefresh(): void;
  /** Called after a long press or a right click on a link or an image. */
  onLinkOrImageLongPress(hit: HitResult): void;
}

const longPressMs = 500;
const maxTapDistance = 10;
/** Maximum time to wait for the selected text after "Copy". */
const copyTimeoutMs = 3000;
/** Duration of the message after a press that had no effect, and minimum time between two such messages. */
const missedPressToastMs = 2000;
/**
 * Minimum time between a movement of the picture on the screen and a press on it. An earlier press was aimed at the old
 * position and doesn't count.
 */
const pressesIgnoredAfterContainerMoveMs = 250;
/** How far the user has to pull the page down to refresh it, in pixels. */
export const minRefreshPullDistance = 100;

/** How long Ctrl and the wheel zoom the app after the web page has ignored them. */
const appZoomAllowedMs = 1000;
/** Matches if the main pointer is a mouse or trackpad, also on a laptop that has a touch screen as well. */
const mouseQuery = matchMedia("(hover: hover) and (pointer: fine)");

const scrollingKeyPattern = /^(Page(Up|Down)|Home|End|Arrow(Up|Down))$/;
const mouseButtonNames = ["left", "middle", "right"] as const;
/** The browser's bars and buttons, which leave the keyboard to the web page after a click. */
const browserBarOrButtonSelector = "#browser-side :is(.k-bar, .k-low-bar, .k-strip, .k-menu, .k-panels button)";

/** Shows one web view in an element, and sends it the touches, clicks and keys of the user. */
export class PictureState {
  viewOptions: PictureViewOptions;
  selectionEdges: LiveViewEventOf<"selection">["selection"] = null;
  visibleSelectList: LiveViewEventOf<"list"> | null = null;
  /** The field of the web page for which a date, time or colour picker is open. */
  visibleDateOrColorPicker: LiveViewEventOf<"picker"> | null = null;
  /** Tooltip of the web page's element on which the mouse rests, and the position of the mouse. */
  tooltip: { text: string; x: number; y: number } | null = null;
  /** How far the user has pulled the page down, in pixels. */
  pullDistance = 0;
  hasPicture = false;
  /** Whether the app is about to open another address in the web view. */
  private _isAppOpeningOtherAddress = false;

  #containerElement: HTMLElement | null = null;
  #canvas: HTMLCanvasElement | null = null;
  #liveViewClient: LiveViewClient | null = null;
  #textInputForwarder: TextInputForwarder | null = null;
  #isShown = false;
  #lastShowRequestJson = "";
  #visibleTextFields: { fields: VisibleTextField[]; scrollX: number; scrollY: number } = {
    fields: [],
    scrollX: 0,
    scrollY: 0,
  };
  #lastDrawnPictureInfo: DrawnPictureInfo | null = null;
  /** Numbers of the picture and the document that the user sees now. 0: none, or not known yet. */
  #visiblePictureAndDocumentNumbers: SeenPictureAndDocumentNumbers = { picture: 0, document: 0 };
  /** The next document. It counts as shown once its first picture is drawn. */
  #nextDocument: LiveViewEventOf<"document"> | null = null;
  #missedPressToastAt = Number.NEGATIVE_INFINITY;
  #distanceFromWindowTop: number | undefined;
  /** Time at which the picture last moved on the screen without a user action. */
  #containerMovedUnexpectedlyAt = Number.NEGATIVE_INFINITY;
  /** Receives the text that the user copies from the web page. Null while nothing is being copied. */
  #resolvePendingCopy: ((text: string) => void) | null = null;

  readonly #touchPoints = new Map<number, TouchPoint>();
  /** The current touch, from the first finger down to the last finger up. */
  #currentTouch = {
    x: 0,
    y: 0,
    time: 0,
    hasMoved: false,
    isLongPress: false,
    isWithheldFromPage: false,
    hasSeveralFingers: false,
    canPullDown: false,
  };
  #longPressTimer = 0;
  #cleanupFunctions: (() => void)[] = [];
  #stopMouseDrag: () => void = () => undefined;
  /** Position of the mouse in the window in fractions of a pixel, which mouse events don't have. */
  #exactMousePoint = { clientX: 0, clientY: 0 };
  /** End of the time in which Ctrl and the wheel zoom the app, because the web page has just ignored them. */
  #appZoomAllowedUntil = 0;

  constructor(options: PictureViewOptions) {
    this.viewOptions = options;
    // Makes only those fields observable that are drawn over the web page. The others change with every movement of a
    // finger, and no view reads them.
    makeAutoObservable(
      this,
      {
        viewOptions: false,
        isUsingTouch: false,
        selectionEdges: observableRef,
        visibleSelectList: observableRef,
        visibleDateOrColorPicker: observableRef,
        tooltip: observableRef,
      },
      { autoBind: true },
    );
  }

  /** Shows the web view in this element. Returns a function that removes the web view again. */
  attachToContainer(element: HTMLElement): () => void {
    this.#containerElement = element;
    const canvas = document.createElement("canvas");
    canvas.style.cssText = "position:absolute;left:0;top:0;display:block;touch-action:none";
    // Adds an empty click listener. Without one, browsers treat a tap near a button as a tap on the button, e.g. on
    // "Cut" above a field.
    canvas.addEventListener("click", () => undefined);
    element.prepend(canvas);
    this.#canvas = canvas;
    this.#liveViewClient = new LiveViewClient(canvas, {
      onLiveViewEvent: this._onLiveViewEvent,
      onPictureDrawn: this._onPictureDrawn,
      onConnectionChanged: this._onConnectionChanged,
    });
    this.#textInputForwarder = new TextInputForwarder(element, this.sendToHost);

    const addListener = (type: string, handler: (event: never) => void, on: EventTarget = element, capture = false) => {
      on.addEventListener(type, handler as EventListener, { passive: false, capture });
      this.#cleanupFunctions.push(() => on.removeEventListener(type, handler as EventListener, capture));
    };
    addListener("touchstart", this._onTouchStart);
    addListener("touchmove", this._onTouchMove);
    addListener("touchend", this._onTouchEnd);
    addListener("touchcancel", this._onTouchCancel);
    for (const type of ["pointerdown", "pointermove", "pointerup"])
      addListener(type, this._updateExactMousePoint, window);
    addListener("mousedown", this._onMouseDown);
    addListener("mousemove", this._onMouseMove);
    addListener("mouseleave", this._onMouseLeave);
    addListener("wheel", this._onWheel);
    // Keeps the browser's own menu closed. The web page reports the right click.
    addListener("contextmenu", (event: Event) => event.preventDefault());
    // Lets Firefox paste after a middle click on a text field of the web page.
    addListener("auxclick", (event: MouseEvent) => {
      if (this._findTextFieldAt(this._toPicturePoint(event))) event.stopPropagation();
    });
    addListener("keydown", this._onUnhandledKeyDown, window);
    for (const type of ["pointerdown", "keydown"])
      addListener(type, this._closeRightClickMenuUnlessClicked, window, true);
    addListener("pointerdown", this._onPointerDown, window);
    addListener("mousedown", this._onMouseDownOutsideWebPage, window);

    const observer = new ResizeObserver(() => {
      this._detectContainerMove();
      this._requestPictures();
    });
    observer.observe(element);
    const abortController = new AbortController();
    this._watchPixelRatio(abortController.signal);
    mouseQuery.addEventListener("change", this._requestPictures, { signal: abortController.signal });
    this.#cleanupFunctions.push(() => {
      observer.disconnect();
      abortController.abort();
    });
    if (this.#isShown) this._requestPictures();

    return () => {
      for (const stop of this.#cleanupFunctions) stop();
      this.#cleanupFunctions = [];
      this.#stopMouseDrag();
      window.clearTimeout(this.#longPressTimer);
      this.#textInputForwarder?.dispose();
      this.#liveViewClient?.closeLiveView();
      canvas.remove();
      this.#lastShowRequestJson = "";
      this.#containerElement = null;
      this.#canvas = null;
      this.#textInputForwarder = null;
      this.#liveViewClient = null;
      this.#visiblePictureAndDocumentNumbers = { picture: 0, document: 0 };
      this._isAppOpeningOtherAddress = false;
      this.hasPicture = false;
    };
  }

  /** Whether the user last used a finger in the web page, not a mouse. */
  get isUsingTouch(): boolean {
    return this.#textInputForwarder?.isUsingTouch === true;
  }

  /** Whether the web page is being replaced by another document. While it is, only scrolling has an effect. */
  get isPageBeingReplaced(): boolean {
    return this._isAppOpeningOtherAddress || isNavigationPending(this.viewOptions.webViewId);
  }
  /** Name or address of the page that is loading. Null if the app isn't opening another page. */
  get loadingPageNameOrUrl(): string | null {
    const url = getLastRequestedUrl(this.viewOptions.webViewId);
    // Removes the query and fragment, which may log the player in.
    return (
      url && (this.viewOptions.getAttackTargetNameByUrl?.(url) ?? url.replace(/^https?:\/\/(www\.)?|[?#].*$/g, ""))
    );
  }

  /** Sends a request about this web view to the host. After "copy", also puts the copied text on the clipboard. */
  sendToHost(request: RequestWithoutLiveViewNumber) {
    const { picture, document } = this.#visiblePictureAndDocumentNumbers;
    const isPictureOutdated =
      isNavigationPending(this.viewOptions.webViewId) ||
      performance.now() - this.#containerMovedUnexpectedlyAt < pressesIgnoredAfterContainerMoveMs;
    const seenPicture = { picture: isPictureOutdated ? 0 : picture, document };
    this.#liveViewClient?.send(/^(show|hide)$/.test(request.is) ? request : { seen: seenPicture, ...request });
    if (request.is === "copy") unawaited(this._copyTextToClipboard(this._waitForCopiedText()), "copy");
  }

  private _waitForCopiedText(): Promise<string> {
    return new Promise((done, fail) => {
      const onCopiedText = (text: string) => {
        this.#resolvePendingCopy = null;
        if (text) done(text);
        else fail(new Error("nothing is selected"));
      };
      this.#resolvePendingCopy = onCopiedText;
      window.setTimeout(() => this.#resolvePendingCopy === onCopiedText && onCopiedText(""), copyTimeoutMs);
    });
  }

  /** Sets whether the user sees the web view, which gets pictures only then. */
  setShown(isShown: boolean) {
    if (isShown === this.#isShown) return;
    this.#isShown = isShown;
    if (isShown) {
      this._requestPictures();
      this.#textInputForwarder?.captureKeysOfHiddenWebPage();
      return;
    }
    this.selectionEdges = null;
    this.tooltip = null;
    this.#textInputForwarder?.blurPageFieldAfterTouch();
    this.#lastShowRequestJson = "";
    this.sendToHost({ is: "hide" });
  }

  private _requestPictures() {
    const width = Math.round(this.#containerElement?.clientWidth ?? 0);
    const height = Math.round(this.#containerElement?.clientHeight ?? 0);
    if (!this.#isShown || width === 0 || height === 0) return;
    const showRequest = {
      is: "show",
      id: this.viewOptions.webViewId,
      width,
      height,
      ratio: window.devicePixelRatio,
      hasMouse: mouseQuery.matches,
    } as const;
    if (JSON.stringify(showRequest) === this.#lastShowRequestJson) return;
    this.#lastShowRequestJson = JSON.stringify(showRequest);
    this.sendToHost(showRequest);
  }

  private _detectContainerMove() {
    const { top = 0, height = 0 } = this.#containerElement?.getBoundingClientRect() ?? {};
    if (height === 0) return;
    if (this.#distanceFromWindowTop !== undefined && this.#distanceFromWindowTop !== top && !isResultOfUserAction())
      this.#containerMovedUnexpectedlyAt = performance.now();
    this.#distanceFromWindowTop = top;
  }

  /**
   * Watches the pixel ratio of the screen. On another monitor, the size may stay the same while the pictures have to be
   * sharper.
   */
  private _watchPixelRatio(signal: AbortSignal) {
    const onPixelRatioChanged = () => {
      this._requestPictures();
      this._watchPixelRatio(signal);
    };
    const currentRatioQuery = matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    currentRatioQuery.addEventListener("change", onPixelRatioChanged, { once: true, signal });
  }

  private _onPictureDrawn(picture: DrawnPictureInfo) {
    // Sets only the width. The height follows from the proportions of the picture, which the browser draws a little
    // later.
    if (this.#canvas) this.#canvas.style.width = `${picture.width}px`;
    this.#lastDrawnPictureInfo = picture;
    this.#visiblePictureAndDocumentNumbers.picture = picture.picture;
    this._updateShownDocument();
    this.hasPicture = true;
  }

  /** Resets the picture number, as each connection counts its pictures from the beginning. */
  private _onConnectionChanged() {
    this.#visiblePictureAndDocumentNumbers.picture = 0;
    this.#nextDocument = null;
  }

  private _updateShownDocument() {
    const nextDocument = this.#nextDocument;
    if (!nextDocument || this.#visiblePictureAndDocumentNumbers.picture < nextDocument.from) return;
    this.#nextDocument = null;
    this.#visiblePictureAndDocumentNumbers.document = nextDocument.document;
    this._isAppOpeningOtherAddress = nextDocument.isAppOpeningOtherAddress;
  }

  /**
   * Reports a press that had no effect. Stays silent if the press stopped a scrolling page, or if another page is
   * already loading.
   */
  private _onPressMissed({ reason }: LiveViewEventOf<"missed">) {
    this.#textInputForwarder?.discardWaitingTextAndKeys();
    const now = performance.now();
    if (
      reason === "scrolls" ||
      this.isPageBeingReplaced ||
      !this.hasPicture ||
      now - this.#missedPressToastAt < missedPressToastMs
    )
      return;
    this.#missedPressToastAt = now;
    const text =
      reason === "busy"
        ? 'The page is busy. If it stays so, "Reload" helps'
        : reason === "disconnected"
          ? "Your last tap got lost. Tap the field again"
          : "The page has just changed there. Try again";
    showBrowserToast({ text, seconds: missedPressToastMs / 1000 });
  }

  private _onLiveViewEvent(event: LiveViewEvent) {
    if (event.is === "fields") this.#visibleTextFields = event;
    else if (event.is === "focus") this.#textInputForwarder?.syncWithPageField(event.field, event.typedInputNumber);
    else if (event.is === "list") this.visibleSelectList = event;
    else if (event.is === "picker") this.visibleDateOrColorPicker = event;
    else if (event.is === "missed") this._onPressMissed(event);
    else if (event.is === "appNavigation") this._isAppOpeningOtherAddress = event.isPending;
    else if (event.is === "document") {
      this.#nextDocument = event;
      this._updateShownDocument();
    } else if (event.is === "selection") this.selectionEdges = event.selection;
    else if (event.is === "linkMenu") this.viewOptions.onLinkOrImageLongPress(event.hit);
    else if (event.is === "cursor" && this.#canvas) this.#canvas.style.cursor = event.cursor;
    else if (event.is === "pull") this.#currentTouch.canPullDown = this.#touchPoints.size === 1;
    else if (event.is === "copied") {
      if (this.#resolvePendingCopy) this.#resolvePendingCopy(event.text);
      else if (event.text) unawaited(this._copyTextToClipboard(event.text), "copy");
    } else if (event.is === "listGone") {
      this.visibleSelectList = null;
      this.visibleDateOrColorPicker = null;
      this.tooltip = null;
    } else if (event.is === "tooltip") {
      this.tooltip = event.text ? { text: event.text, ...this._toPicturePoint(this.#exactMousePoint) } : null;
    } else if (event.is === "ctrlWheel") {
      this.#appZoomAllowedUntil = event.isHandled ? 0 : performance.now() + appZoomAllowedMs;
    } else if (event.is === "held") {
      if (event.takes) platform().clientDevice.vibrate([0, 10]);
      if (event.hit.type !== 0) this.viewOptions.onLinkOrImageLongPress(event.hit);
    }
  }

  private async _copyTextToClipboard(text: string | Promise<string>) {
    await platform().clientDevice.copyText(text);
    showBrowserToast({ text: "Copied!", seconds: 1 });
  }

  async pasteFromClipboard() {
    // Remembers which picture the user sees now, as the web page may change while the browser asks for permission.
    const seenPicture = { ...this.#visiblePictureAndDocumentNumbers };
    const text = await readClipboardOrShowToast();
    if (text) this.sendToHost({ is: "paste", text, seen: seenPicture });
  }

  /** Sends the chosen options to the web page and closes the list. `null`: the user has cancelled. */
  submitListChoice(chosenIndexes: number[] | null) {
    if (this.visibleSelectList)
      this.sendToHost({ is: "listDone", list: this.visibleSelectList.list, chosen: chosenIndexes });
    this.visibleSelectList = null;
  }

  /** Sends the picked value to the web page and closes the picker. `null`: the user has cancelled. */
  submitDateOrColor(value: string | null) {
    if (this.visibleDateOrColorPicker)
      this.sendToHost({ is: "pickerDone", picker: this.visibleDateOrColorPicker.picker, value });
    this.visibleDateOrColorPicker = null;
  }

  private _toPicturePoint(event: { clientX: number; clientY: number }) {
    const elementRect = this.#containerElement?.getBoundingClientRect();
    return { x: event.clientX - (elementRect?.left ?? 0), y: event.clientY - (elementRect?.top ?? 0) };
  }

  // Touch events

  private _sendTouch(type: "start" | "move" | "end" | "cancel", time = performance.now(), isTap?: boolean) {
    const points = type === "cancel" ? [] : [...this.#touchPoints.values()];
    this.sendToHost({ is: "touch", type, points, time, isTap });
  }

  private _findFreeFingerId() {
    const usedIds = new Set([...this.#touchPoints.values()].map((finger) => finger.id));
    return [0, 1, 2, 3, 4].find((id) => !usedIds.has(id));
  }

  private _onTouchStart(event: TouchEvent) {
    // Prevents the browser from treating a quick touch on a selection handle as scrolling, which would swallow the next
    // tap.
    if (event.target instanceof Element && event.target.matches(".k-edge")) event.preventDefault();
    if (!this._isEventOnWebPage(event)) return;
    // Prevents the browser from scrolling the app and from sending the same touch again as a mouse event.
    event.preventDefault();
    this.#textInputForwarder?.flushTextAndAllowPageFocus();
    const isFirstFinger = this.#touchPoints.size === 0;
    for (const touch of event.changedTouches) {
      const id = this._findFreeFingerId();
      if (id !== undefined) this.#touchPoints.set(touch.identifier, { id, ...this._toPicturePoint(touch) });
    }
    window.clearTimeout(this.#longPressTimer);
    if (isFirstFinger) {
      const [first] = this.#touchPoints.values();
      const { x, y } = first ?? { x: 0, y: 0 };
      const newGestureState = {
        hasMoved: false,
        isLongPress: false,
        isWithheldFromPage: false,
        hasSeveralFingers: false,
        canPullDown: false,
      };
      this.#currentTouch = { x, y, time: event.timeStamp, ...newGestureState };
    }
    if (this.#touchPoints.size > 1) this.#currentTouch.hasSeveralFingers = true;
    else this.#longPressTimer = window.setTimeout(this._onLongPress, longPressMs);
    if (!this.#currentTouch.isWithheldFromPage) this._sendTouch("start", event.timeStamp);
  }

  private _onTouchMove(event: TouchEvent) {
    if (this.#touchPoints.size === 0) return;
    event.preventDefault();
    for (const touch of event.changedTouches) {
      const finger = this.#touchPoints.get(touch.identifier);
      if (finger) Object.assign(finger, this._toPicturePoint(touch));
    }
    const [first] = this.#touchPoints.values();
    const gesture = this.#currentTouch;
    if (!first) return;
    const x = first.x - gesture.x;
    const y = first.y - gesture.y;
    if (!gesture.hasMoved && Math.hypot(x, y) > maxTapDistance) {
      gesture.hasMoved = true;
      window.clearTimeout(this.#longPressTimer);
    }
    if (this.pullDistance > 0) {
      this.pullDistance = Math.max(y - maxTapDistance, 0.1);
      return;
    }
    if (gesture.isWithheldFromPage) return;
    const canPull =
      this.viewOptions.isPullToRefreshEnabled &&
      gesture.canPullDown &&
      !gesture.hasSeveralFingers &&
      !gesture.isLongPress;
    if (canPull && gesture.hasMoved && y > maxTapDistance && y > Math.abs(x) * 1.5) {
      gesture.isWithheldFromPage = true;
      this._sendTouch("cancel");
      this.pullDistance = Math.max(y - maxTapDistance, 0.1);
      return;
    }
    this._sendTouch("move", event.timeStamp);
  }

  private _onTouchEnd(event: TouchEvent) {
    if (this.#touchPoints.size === 0) return;
    event.preventDefault();
    window.clearTimeout(this.#longPressTimer);
    for (const touch of event.changedTouches) this.#touchPoints.delete(touch.identifier);
    const gesture = this.#currentTouch;
    if (this.pullDistance > 0) {
      if (this.pullDistance >= minRefreshPullDistance) this.viewOptions.onRefresh();
      this.pullDistance = 0;
    }
    if (gesture.isWithheldFromPage) return;
    const hasNotMoved = !gesture.hasMoved && !gesture.hasSeveralFingers && this.#touchPoints.size === 0;
    // Reports the long press now if its timer is late. On a busy device, the end of a touch may be reported before the
    // timer fires.
    if (hasNotMoved && !gesture.isLongPress && event.timeStamp - gesture.time >= longPressMs) this._onLongPress();
    this._sendTouch(
      "end",
      gesture.isLongPress ? Math.max(event.timeStamp, gesture.time + longPressMs + 1) : event.timeStamp,
      hasNotMoved,
    );
    if (hasNotMoved && !gesture.isLongPress) this._openKeyboardAt(gesture);
  }

  private _onTouchCancel(event: TouchEvent) {
    if (this.#touchPoints.size === 0) return;
    window.clearTimeout(this.#longPressTimer);
    for (const touch of event.changedTouches) this.#touchPoints.delete(touch.identifier);
    this.pullDistance = 0;
    if (!this.#currentTouch.isWithheldFromPage) this._sendTouch("cancel");
    this.#currentTouch.isWithheldFromPage = true;
  }

  /** Returns the text field of the web page that the user sees at this point. */
  private _findTextFieldAt({ x, y }: { x: number; y: number }) {
    const picture = this.#lastDrawnPictureInfo;
    if (!picture) return undefined;
    return this.#visibleTextFields.fields
      .map((field) => ({ field, rect: getFieldRectAfterScroll(field, this.#visibleTextFields, picture) }))
      .find(({ rect }) => x >= rect.x && y >= rect.y && x <= rect.x + rect.width && y <= rect.y + rect.height);
  }

  /**
   * Opens the phone's keyboard if the tap hit a text field. Phones open it only during the tap, and only for a field of
   * the app.
   */
  private _openKeyboardAt(point: { x: number; y: number }) {
    const tappedField = this._findTextFieldAt(point);
    if (tappedField) this.#textInputForwarder?.openKeyboardFor(tappedField.field, tappedField.rect);
  }

  /**
   * Reports a long press to the host, which opens a menu for a link, an image or text under the finger. Elsewhere, the
   * touch continues in the web page, e.g. to draw.
   */
  private _onLongPress() {
    const { x, y } = this.#currentTouch;
    this.#currentTouch.isLongPress = true;
    this.sendToHost({ is: "hold", x, y });
  }

  /** Moves one end of the selected text to a point in the window. */
  moveSelectionEdge(edge: "start" | "end", event: { clientX: number; clientY: number }) {
    this.sendToHost({ is: "select", edge, ...this._toPicturePoint(event) });
  }

  /**
   * Sends keys to the web page if no element of the app needs them, so that the user can scroll right after opening a
   * page.
   */
  private _onUnhandledKeyDown(event: KeyboardEvent) {
    const { target, key, altKey, ctrlKey, metaKey, defaultPrevented } = event;
    // Leaves shortcuts such as "copy" to the user's browser while a text of the app is selected.
    const isShortcutForApp = (ctrlKey || metaKey) && document.getSelection()?.isCollapsed === false;
    if (
      !this.#isShown ||
      !this.viewOptions.acceptsUnhandledKeys?.() ||
      defaultPrevented ||
      altKey ||
      isShortcutForApp ||
      this.#containerElement?.inert ||
      findTopDialogOrMenu({ isForBrowser: true })
    )
      return;
    // Leaves Tab to the app. While a button in the browser's bars has the focus, only scrolling keys go to the web
    // page.
    const isOnBrowserBar = target instanceof HTMLButtonElement && !target.closest(".k-panels");
    const isKeyForPage =
      target === document.body
        ? !/^(Tab|Shift|Control|Meta)$/.test(key)
        : isOnBrowserBar && scrollingKeyPattern.test(key);
    if (isKeyForPage) this.#textInputForwarder?.sendKeyDownAndCaptureKeys(event);
  }

  /** Closes the menu that a right click has opened. A menu for text that was selected by touch stays. */
  closeRightClickMenu() {
    if (this.selectionEdges?.isByMouse) this.selectionEdges = null;
  }
  private _closeRightClickMenuUnlessClicked(event: PointerEvent | KeyboardEvent) {
    if (!this.selectionEdges?.isByMouse || (event.target as Element).closest?.(".k-selection")) return;
    this.closeRightClickMenu();
    // Keeps Escape from the web page and the app, which would react to it as well.
    if (!("key" in event && event.key === "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
  }

  private _onPointerDown({ pointerType }: PointerEvent) {
    if (this.#textInputForwarder) this.#textInputForwarder.isUsingTouch = pointerType !== "mouse";
  }

  // Mouse events

  private _updateExactMousePoint({ clientX, clientY }: PointerEvent) {
    this.#exactMousePoint = { clientX, clientY };
  }

  /**
   * Leaves the keyboard to the web page after a click on a button of the browser. The button would otherwise take the
   * next keys, and Space would press it again.
   */
  private _onMouseDownOutsideWebPage(event: MouseEvent) {
    const { target } = event;
    if (!this.#isShown || !this.viewOptions.acceptsUnhandledKeys || !(target instanceof Element)) return;
    const barOrButton = target.closest(browserBarOrButtonSelector);
    if (!barOrButton || isTextField(target) || this.#textInputForwarder?.isUsingTouch) return;
    event.preventDefault();
    // Keeps the focus in the search field if the user clicks a button beside it.
    const isTypingInBar = isTypingText(document.activeElement) && barOrButton.contains(document.activeElement);
    if (!isTypingInBar) this.#textInputForwarder?.captureKeys();
  }

  private _sendMouse(type: "move" | "down" | "up", event: MouseEvent, changedPosition: { x?: number } = {}) {
    const exactPoint = this.#exactMousePoint;
    const isSamePoint =
      Math.floor(exactPoint.clientX) === event.clientX && Math.floor(exactPoint.clientY) === event.clientY;
    // Treats Control and a click as a right click on Apple devices. The engine would open a link in a new tab.
    const isRightClick = event.button === 0 && event.ctrlKey && isAppleDevice();
    this.sendToHost({
      is: "mouse",
      type,
      ...this._toPicturePoint(isSamePoint ? exactPoint : event),
      ...changedPosition,
      button: type === "move" ? "none" : isRightClick ? "right" : (mouseButtonNames[event.button] ?? "none"),
      buttons: event.buttons,
      clicks: type === "move" ? 0 : Math.max(event.detail, 1),
      modifiers: getModifierBits(event),
    });
  }

  private _onMouseDown(event: MouseEvent) {
    if (!this._isEventOnWebPage(event)) return;
    event.preventDefault();
    this.#textInputForwarder?.flushTextAndAllowPageFocus();
    this.#textInputForwarder?.captureKeys();
    this._sendMouse("down", event);
    // Follows the mouse in the whole window until the button is released, as a drag may leave the picture.
    this.#stopMouseDrag();
    const onDragMove = (moveEvent: MouseEvent) => this._sendMouse("move", moveEvent);
    const onRelease = (upEvent: MouseEvent) => {
      this._sendMouse("up", upEvent);
      if (upEvent.buttons !== 0) return;
      this.#stopMouseDrag();
      if (!this._isEventOnWebPage(upEvent)) this._onMouseLeave(upEvent);
    };
    this.#stopMouseDrag = () => {
      window.removeEventListener("mousemove", onDragMove);
      window.removeEventListener("mouseup", onRelease);
    };
    window.addEventListener("mousemove", onDragMove);
    window.addEventListener("mouseup", onRelease);
  }

  private _onMouseMove(event: MouseEvent) {
    if (event.buttons === 0 && this._isEventOnWebPage(event)) this._sendMouse("move", event);
  }

  /**
   * Moves the mouse out of the web page, which ends hover effects there. The mouse may be on a panel of the app in front
   * of the picture.
   */
  private _onMouseLeave(event: MouseEvent) {
    this.tooltip = null;
    if (event.buttons === 0) this._sendMouse("move", event, { x: -1 });
  }

  /** Whether the event is on the picture itself, not on a selection handle or menu over it. */
  private _isEventOnWebPage(event: Event) {
    return event.target === this.#canvas || event.target === this.#containerElement;
  }

  private _onWheel(event: WheelEvent) {
    // Lets the browser zoom the app if the user turns the wheel while Ctrl is down or pinches a trackpad, unless the web
    // page itself uses that, e.g. for a map. After a pinch, the wheel moves the visible part of the app.
    if (!event.ctrlKey && (window.visualViewport?.scale ?? 1) > 1) return;
    if (!event.ctrlKey || performance.now() > this.#appZoomAllowedUntil) event.preventDefault();
    this.closeRightClickMenu();
    const pixelsPerUnit = event.deltaMode === 1 ? 40 : event.deltaMode === 2 ? 600 : 1;
    this.sendToHost({
      is: "wheel",
      ...this._toPicturePoint(event),
      deltaX: event.deltaX * pixelsPerUnit,
      deltaY: event.deltaY * pixelsPerUnit,
      modifiers: getModifierBits(event),
    });
  }
}
