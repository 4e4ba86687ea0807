import type { WebSocket } from "ws";
import {
  encodePicture,
  type LiveViewEvent,
  type LiveViewRequest,
  type SeenPictureAndDocumentNumbers,
} from "../../src/platform/live_view_protocol.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { embedCursorImages } from "./cursor_images.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { Engine } from "./engine.ts";
import { controlModifier, PageInput, type UserInputRequest } from "./input.ts";
import type { Page } from "./page.ts";
import type { LiveViewScriptMessage } from "./page_script_messages.ts";
import { noElementShift, PressQueue, type PressShiftOrMiss } from "./press_queue.ts";
import type { EventParams } from "./protocol.ts";
import { SentPictureHistory, type TimeSpan } from "./sent_pictures.ts";

/** Time after user input or scrolling in which pictures come at full speed. */
const fullFrameRateDurationMs = 500;
/** Minimum interval between pictures while the user neither touches nor scrolls the page. */
const minPictureIntervalWithoutInputMs = 1000 / 12;
/** Time after the last scrolling at which a sharp picture is made. */
const sharpPictureAfterScrollMs = 120;
const maxPixelRatio = 2;
/** Maximum number of pixels in a picture. Without a graphics card, larger ones take too long to draw. */
const maxPicturePixels = 2_500_000;
const minScrollingPixelRatio = 0.75;

const pageSwitchTimeoutMs = 3000;
/** Delay before another attempt to show a page after a failure. */
const pageSwitchRetryDelayMs = 200;
/**
 * Time to wait for the first picture of a page that has just come to the front. Some pages at rest deliver none until
 * the screencast is restarted. Each restart doubles the time, for slow machines.
 */
const firstPictureTimeoutMs = 300;
const maxScreencastStarts = 6;
/** Maximum age of input that waits until its page has come to the front or changed its size. Older input is dropped. */
const maxEarlyInputWaitMs = 5000;
/**
 * A picture shows a new document even if it was made up to this long before the time that the document reports as its
 * first paint.
 */
const maxPictureAgeAtFirstPaintMs = 100;
/**
 * Maximum distance in pixels between two presses at the same place. The second one may be meant for a document that the
 * user hasn't seen yet.
 */
const maxRepeatedPressDistance = 10;
/** Maximum time to wait until a reloaded page has drawn itself, and time between two checks. */
const reloadedPagePaintTimeoutMs = 500;
const reloadedPageCheckIntervalMs = 30;
/** Time to wait for the page script that checks a press. After that, the host checks whether the page is navigating. */
const pressCheckTimeoutMs = 500;
/** Further time to wait for the page script that checks a press, if the page is busy but not navigating. */
const busyPagePressCheckTimeoutMs = 5000;

type LongPressRequest = Extract<LiveViewRequest, { is: "hold" }>;

interface ShownView {
  /** Number that the client has given the view on this connection. */
  clientViewNumber: number;
  /** Id of the view, and size of the box that shows it in CSS pixels. */
  id: string;
  width: number;
  height: number;
  /** The `devicePixelRatio` of the client's screen. */
  screenPixelRatio: number;
  /** Whether the client's main pointer is a mouse. */
  hasMouse: boolean;
}

/** Returns the picture pixels per CSS pixel: as sharp as the screen, but no more than can be drawn in time. */
const choosePixelRatioForView = ({ width, height, screenPixelRatio }: ShownView) =>
  Math.min(
    screenPixelRatio,
    maxPixelRatio,
    Math.max(1, Math.round(10 * Math.sqrt(maxPicturePixels / (width * height))) / 10),
  );

/** The running screencast: the page that is drawn, and the view in the client that shows it. */
interface Screencast {
  shownView: ShownView;
  page: Page;
  inputHandler: PageInput;
  pressQueue: PressQueue;
  /** Number of the document that was last reported to the client. */
  reportedDocumentNumber: number;
  /** Whether pictures are smaller, and so arrive sooner, because the page scrolls. */
  hasReducedResolution: boolean;
  stop(): void;
}

/** Whether the user saw the page's current document, not a former one or one that the app is replacing. */
const isForCurrentDocument = ({ page }: Screencast, { seen }: LiveViewRequest) =>
  !page.isAppNavigationPending && seen?.document === page.documentNumber;

/**
 * Whether the user touches, clicks, scrolls or types in the page. False for a mouse that only moves, and for released
 * keys, which may belong to a shortcut of the app.
 */
const isPageUse = (request: UserInputRequest | LongPressRequest) =>
  request.is !== "blur" &&
  (!("type" in request) ||
    request.type === "start" ||
    request.type === "down" ||
    (request.is === "touch" && request.type === "move"));

/** For each client, the numbers of the last text and the last press that it has sent on any connection. */
const lastInputNumbersByClientId = new Map<string, { textNumber: number; pressNumber: number }>();

/**
 * Returns whether the request is a text that the client has sent again although it had already arrived, or a text that
 * was typed after a lost press. Such a text would go into the wrong field, for example a password into the name.
 */
function isRepeatedOrMisdirectedText({ textNumber, pressNumber = 0 }: LiveViewRequest, clientId: string): boolean {
  const last = lastInputNumbersByClientId.get(clientId) ?? { textNumber: 0, pressNumber: 0 };
  lastInputNumbersByClientId.set(clientId, last);
  if (textNumber === undefined) {
    last.pressNumber = pressNumber || last.pressNumber;
    return false;
  }
  if (textNumber <= last.textNumber) return true;
  last.textNumber = textNumber;
  return pressNumber !== last.pressNumber;
}

/**
 * Sends live pictures of views through this WebSocket, and the user's input to their pages, until the socket closes.
 */
export function serveLiveView(engine: Engine, socket: WebSocket, clientId: string) {
  const connection = new PictureConnection(engine, socket);
  socket.on("message", (data, isBinary) => {
    if (isBinary) return;
    try {
      const request = JSON.parse(String(data)) as LiveViewRequest;
      if (!isRepeatedOrMisdirectedText(request, clientId)) connection.handleClientRequest(request);
    } catch (error) {
      log(`pictures: ${errorText(error)}`, "browser");
    }
  });
  socket.on("close", () => connection.end());
  socket.on("error", () => socket.terminate());
}

/** Reads the size of a JPEG from its frame header. */
export function readJpegSize(jpeg: Uint8Array): { width: number; height: number } {
  const view = new DataView(jpeg.buffer, jpeg.byteOffset, jpeg.length);
  for (let offset = 2; offset + 9 < jpeg.length; offset += 2 + view.getUint16(offset + 2)) {
    const marker = view.getUint8(offset + 1);
    if (marker >= 0xc0 && marker <= 0xc2)
      return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) };
  }
  return { width: 0, height: 0 };
}

class PictureConnection {
  private readonly _engine: Engine;
  private readonly _socket: WebSocket;
  private readonly _removePageCreatedOrShownListener: () => void;
  /** All views that the client shows, the topmost last. Only the topmost one gets new pictures. */
  private _shownViewsTopmostLast: ShownView[] = [];
  private _screencast: Screencast | undefined;
  private _isSwitchingView = false;
  private _shouldSwitchAgain = false;
  private _viewSwitchCount = 0;
  /** User input for the topmost view that came before its page was ready. */
  private _earlyInput: { request: LiveViewRequest; at: number }[] = [];
  /** The last press on an element of the web page. */
  private _lastPress: { page: Page; url: string; x: number; y: number; elementDescription: string } | undefined;

  private _lastPictureNumber = 0;
  private readonly _sentPictureHistory = new SentPictureHistory();
  private _lastDrawnPictureNumber = 0;
  /**
   * The engine's numbers of the pictures that we haven't acknowledged. The engine makes no new ones while there are
   * two.
   */
  private _engineFrameNumbersToAcknowledge: number[] = [];
  private _lastAcknowledgedToEngineAt = 0;
  /** The JPEG data of the last picture. Identical pictures are skipped. */
  private _lastJpegBase64 = "";
  /** When the newest picture was made, in epoch seconds. */
  private _newestFrameEpochSeconds = 0;
  /** Since when the engine has been free to make another picture, in epoch milliseconds. Infinity while it isn't. */
  private _engineReadyForFrameSince = 0;
  /** Whether the page may have changed since the newest picture without a further picture from the engine. */
  private _mayHaveMissedChange = false;
  /** Whether the middle button made the last mouse press. */
  private _wasLastMousePressMiddle = false;
  /** The mouse cursor that the page reported last. */
  private _lastCursor = "";
  private _lastInputAt = 0;
  private _lastScrollAt = 0;
  private _acknowledgeOrSharpenTimer: NodeJS.Timeout | undefined;
  /** Restarts the screencast if the engine sends no picture in time. */
  private _missingPictureTimer: NodeJS.Timeout | undefined;
  private _roundTripMs = 0;
  /** Picture pixels per CSS pixel while the page scrolls. */
  private _scrollingPixelRatio = 1;
  private _frameTimes: number[] = [];
  private readonly _roundTripPingInterval: NodeJS.Timeout;

  constructor(engine: Engine, socket: WebSocket) {
    this._engine = engine;
    this._socket = socket;
    this._removePageCreatedOrShownListener = engine.addPageCreatedOrShownListener(() =>
      this._scheduleSwitchToTopmostView(),
    );
    const measureRoundTrip = () => {
      const sentAt = performance.now();
      socket.once("pong", () => {
        this._roundTripMs = performance.now() - sentAt;
      });
      socket.ping();
    };
    measureRoundTrip();
    this._roundTripPingInterval = setInterval(measureRoundTrip, 5000);
  }

  end() {
    this._shownViewsTopmostLast = [];
    clearInterval(this._roundTripPingInterval);
    clearTimeout(this._acknowledgeOrSharpenTimer);
    clearTimeout(this._missingPictureTimer);
    this._removePageCreatedOrShownListener();
    this._scheduleSwitchToTopmostView();
  }

  handleClientRequest(request: LiveViewRequest) {
    if (request.is === "show") {
      const { view, id, width, height, ratio, hasMouse = false } = request;
      const shownView = {
        clientViewNumber: view,
        id,
        width: Math.round(width),
        height: Math.round(height),
        screenPixelRatio: ratio,
        hasMouse,
      };
      const index = this._shownViewsTopmostLast.findIndex((one) => one.clientViewNumber === view);
      if (index === -1) this._shownViewsTopmostLast.push(shownView);
      else this._shownViewsTopmostLast[index] = shownView;
      this._scheduleSwitchToTopmostView();
      return;
    }
    if (request.is === "hide") {
      this._shownViewsTopmostLast = this._shownViewsTopmostLast.filter(
        ({ clientViewNumber }) => clientViewNumber !== request.view,
      );
      this._scheduleSwitchToTopmostView();
      return;
    }
    if (request.is === "drawn") {
      this._lastDrawnPictureNumber = Math.max(this._lastDrawnPictureNumber, request.picture);
      this._sentPictureHistory.recordWhenDrawn(request.picture, request.sentAt);
      this._acknowledgeDueFramesOrSharpen();
      return;
    }
    const screencast = this._screencast;
    if (screencast?.shownView.clientViewNumber !== request.view || !screencast.page.isInFront) {
      if (request.is === "blur") this._blurFieldOfHiddenPage(request.view);
      else if (this._shownViewsTopmostLast.at(-1)?.clientViewNumber === request.view)
        this._earlyInput = [...this._takeEarlyInput(), { request, at: performance.now() }];
      return;
    }
    this._lastInputAt = performance.now();
    if (isPageUse(request)) screencast.page.scrollPositions.onPageUsed();
    const isMove = request.is === "wheel" || (request.is === "touch" && request.type === "move");
    if (isMove) this._reduceResolutionWhileScrolling(screencast);
    this._acknowledgeDueFramesOrSharpen();
    const isMousePress = request.is === "mouse" && request.type === "down";
    const mayEndMiddleClickScrolling =
      isMousePress && this._wasLastMousePressMiddle && isForCurrentDocument(screencast, request);
    if (isMousePress) this._wasLastMousePressMiddle = request.button === "middle";
    // Skips the check for the press after a middle click. On Windows, a middle click starts scrolling and the next press
    // ends it, but the check would drop that press, as everything has moved.
    if (mayEndMiddleClickScrolling)
      screencast.pressQueue.runAfterPresses(() => screencast.inputHandler.sendRequest(request));
    else if (request.is === "touch" || request.is === "mouse") screencast.pressQueue.sendOrQueueRequest(request);
    else if (request.is === "wheel" && request.modifiers & controlModifier)
      unawaited(this._offerCtrlWheelToPage(screencast, request), "pictures");
    else if (request.is === "wheel") screencast.inputHandler.sendRequest(request);
    else screencast.pressQueue.runAfterPresses(() => this._handleTypingOrLongPress(screencast, request));
  }

  /** Removes the focus from a page that was paused or covered by another one before the client's request arrived. */
  private _blurFieldOfHiddenPage(clientViewNumber: number) {
    const shownView = this._shownViewsTopmostLast.find((one) => one.clientViewNumber === clientViewNumber);
    const page = this._engine.views.get(shownView?.id ?? "")?.page;
    if (page) unawaited(page.blurFocusedField(), "pictures");
  }

  /** Handles keys, typed text, editing commands and long presses. */
  private _handleTypingOrLongPress(
    screencast: Screencast,
    request: Exclude<UserInputRequest, { is: "touch" | "mouse" | "wheel" }> | LongPressRequest,
  ) {
    if (!isForCurrentDocument(screencast, request)) return;
    if (request.is === "hold") unawaited(this._handleLongPress(screencast, request), "pictures");
    else screencast.inputHandler.sendRequest(request);
  }

  /** Returns how far the element that the user saw at this point has moved since, or why the press doesn't count. */
  private async _findPressedElementShift(
    page: Page,
    x: number,
    y: number,
    seen: SeenPictureAndDocumentNumbers | undefined,
    pressSentAt: number | undefined,
  ): Promise<PressShiftOrMiss> {
    if (!seen?.picture || page.isAppNavigationPending) return "missed";
    const timeSpans = this._sentPictureHistory.getTimeSpansOfSeenPictures(seen.picture, pressSentAt);
    const isSeenDocument = () => seen.document === page.documentNumber;
    let shiftOrMiss: PressShiftOrMiss | undefined;
    if (timeSpans.length > 0 && isSeenDocument())
      shiftOrMiss = await this._findShiftInSeenDocument(page, x, y, timeSpans).catch(() => undefined);
    if (!shiftOrMiss || !isSeenDocument()) shiftOrMiss = await this._findShiftOfRepeatedPress(page, x, y);
    if (page.isAppNavigationPending) return "missed";
    if (typeof shiftOrMiss === "object" && shiftOrMiss.elementDescription) {
      const { elementDescription } = shiftOrMiss;
      this._lastPress = { page, url: page.url, x, y, elementDescription };
    }
    return shiftOrMiss;
  }

  private async _findShiftInSeenDocument(
    page: Page,
    x: number,
    y: number,
    timeSpans: TimeSpan[],
  ): Promise<PressShiftOrMiss | undefined> {
    // A navigating page answers only from its next document, which itself refuses presses meant for the old one.
    if (page.isNavigating || !page.hasPageScripts) return noElementShift;
    const shiftOrMissPromise = page.callPageScript("findPressedElementShift", [x, y, timeSpans]);
    const timeoutError = new Error("The page is busy");
    return withTimeout(shiftOrMissPromise, pressCheckTimeoutMs, timeoutError).catch((error) => {
      if (error !== timeoutError) throw error;
      // A page that has begun to navigate answers only from the next document. Any other page is busy, and gets more
      // time.
      return page.isNavigating
        ? noElementShift
        : withTimeout(shiftOrMissPromise, busyPagePressCheckTimeoutMs, timeoutError);
    });
  }

  /**
   * Accepts a press on a document that the user hasn't seen yet if it repeats their last press: the same page has
   * reloaded, and an equal element lies at the same place. Players click many times in a row on buttons that reload the
   * page.
   */
  private async _findShiftOfRepeatedPress(page: Page, x: number, y: number): Promise<PressShiftOrMiss> {
    const lastPress = this._lastPress;
    if (lastPress?.page !== page || Math.hypot(x - lastPress.x, y - lastPress.y) > maxRepeatedPressDistance)
      return "missed";
    const deadline = performance.now() + reloadedPagePaintTimeoutMs;
    while (page.url === lastPress.url && performance.now() < deadline) {
      const isPainted = page.documentFirstPaintedAt !== undefined;
      // A navigating page answers only from its next document.
      if (!page.isNavigating) {
        const shiftOrMiss = await withTimeout(
          page.callPageScript("acceptPressOnEqualElement", [x, y, lastPress.elementDescription]),
          pressCheckTimeoutMs,
          new Error("The page is busy"),
        ).catch(() => undefined);
        if (typeof shiftOrMiss === "object") return shiftOrMiss;
        if (isPainted && shiftOrMiss === "missed") break;
      }
      await new Promise((done) => setTimeout(done, reloadedPageCheckIntervalMs));
    }
    return "missed";
  }

  private _sendEvent(event: LiveViewEvent) {
    if (this._socket.readyState === 1) this._socket.send(JSON.stringify(event));
  }

  /** Starts the screencast of the topmost view and stops any other. Changes that come meanwhile cause one more run. */
  private _scheduleSwitchToTopmostView() {
    if (this._isSwitchingView) {
      this._shouldSwitchAgain = true;
      return;
    }
    this._isSwitchingView = true;
    unawaited(async () => {
      do {
        this._shouldSwitchAgain = false;
        try {
          // An engine that crashes leaves some commands unanswered.
          await withTimeout(this._switchToTopmostView(), pageSwitchTimeoutMs, new Error("the browser didn't answer"));
        } catch (error) {
          // Tries again, as the engine may be restarting.
          log(`pictures: ${errorText(error)}`, "browser");
          await new Promise((done) => setTimeout(done, pageSwitchRetryDelayMs));
          this._shouldSwitchAgain ||= this._shownViewsTopmostLast.length > 0;
        }
      } while (this._shouldSwitchAgain);
      this._isSwitchingView = false;
    }, "pictures");
  }

  private async _switchToTopmostView() {
    const switchNumber = ++this._viewSwitchCount;
    const engine = this._engine;
    const shownView = this._shownViewsTopmostLast.at(-1);
    const view = shownView && engine.views.get(shownView.id);
    const page = view?.page;
    const previousScreencast = this._screencast;
    if (
      previousScreencast &&
      (previousScreencast.page !== page || previousScreencast.shownView !== shownView || page?.isClosed)
    ) {
      this._screencast = undefined;
      this._sentPictureHistory.markNewestAsOutdated(Date.now());
      previousScreencast.stop();
    }
    if (shownView) engine.setHasMouse(shownView.hasMouse);
    if (!shownView || !view || !page || page.isClosed) {
      if (!shownView && previousScreencast) await engine.showView(undefined);
      return;
    }
    if (this._screencast) {
      this._replayEarlyInput();
      return;
    }
    await engine.setViewSize({ ...shownView, ratio: choosePixelRatioForView(shownView) }, page);
    await engine.showView(view);
    // Stops if this run took too long and a newer one has replaced it.
    if (switchNumber !== this._viewSwitchCount) return;
    const inputHandler =
      previousScreencast?.page === page ? previousScreencast.inputHandler : new PageInput(page, this._engine);
    const pressQueue =
      previousScreencast?.page === page
        ? previousScreencast.pressQueue
        : new PressQueue(
            (request) => inputHandler.sendRequest(request),
            (x, y, seen, sentAt) => this._findPressedElementShift(page, x, y, seen, sentAt),
            (isScrolling) => this._sendEvent({ is: "missed", view: shownView.clientViewNumber, isScrolling }),
          );
    const removeFrameListener = page.session.on("Page.screencastFrame", (frame) => this._onFrame(frame));
    // Makes sure that a picture follows each load. A page that draws itself early may cause none, and the former page
    // would stay on the screen.
    const removeLoadListener = page.session.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === page.targetId && this._screencast?.page === page) this._restartIfNoPicture(this._screencast);
    });
    const removeNavigationListener = page.session.on("Page.frameNavigated", ({ frame }) => {
      if (!frame.parentId && this._screencast?.page === page) this._reportLostFocusAndSelection(this._screencast);
    });
    page.onScriptMessageForLiveView = (message, world) => this._onScriptMessageForLiveView(message, world);
    const reportNavigatedByApp = () =>
      this._sendEvent({ is: "led", view: shownView.clientViewNumber, yes: page.isAppNavigationPending });
    page.onAppNavigationStartOrEnd = reportNavigatedByApp;
    page.onFirstPaint = () => {
      if (this._screencast?.page !== page) return;
      this._reportDocumentIfInPicture(this._screencast);
      // Restarts the screencast for an empty document, as it looks like the previous empty one and causes no picture.
      if (this._screencast.reportedDocumentNumber !== page.documentNumber)
        this._restartIfNoPicture(this._screencast, 1, page.documentFirstPaintedAt);
    };
    this._screencast = {
      shownView,
      page,
      inputHandler,
      pressQueue,
      reportedDocumentNumber: 0,
      hasReducedResolution: false,
      stop() {
        removeFrameListener();
        removeLoadListener();
        removeNavigationListener();
        page.onScriptMessageForLiveView = undefined;
        page.onAppNavigationStartOrEnd = undefined;
        page.onFirstPaint = undefined;
        page.session.post("Page.stopScreencast");
      },
    };
    this._lastJpegBase64 = "";
    this._startScreencast(this._screencast);
    this._restartIfNoPicture(this._screencast);
    page.requestFieldsAndSelection();
    // Reports a navigation that is under way, as the user may still see the old document, whose input is ignored.
    if (page.isAppNavigationPending) reportNavigatedByApp();
    this._replayEarlyInput();
  }

  private _replayEarlyInput() {
    if (this._screencast?.page.isInFront)
      for (const { request } of this._takeEarlyInput()) this.handleClientRequest(request);
  }
  private _takeEarlyInput() {
    const since = performance.now() - maxEarlyInputWaitMs;
    return this._earlyInput.splice(0).filter(({ at }) => at > since);
  }

  /**
   * Tells the client that no field has the focus, nothing is selected and no list is open. A replaced document doesn't
   * report that.
   */
  private _reportLostFocusAndSelection({ shownView: { clientViewNumber: view }, inputHandler }: Screencast) {
    inputHandler.focusedWorld = undefined;
    inputHandler.openPickerWorld = undefined;
    inputHandler.onAllTypingHandled = undefined;
    this._sendEvent({ is: "focus", view, field: null });
    this._sendEvent({ is: "selection", view, selection: null });
    this._sendEvent({ is: "listGone", view });
  }

  /**
   * Reports a new document to the client once a picture shows it. Until then, the user's input is meant for the old
   * one.
   */
  private _reportDocumentIfInPicture(screencast: Screencast) {
    const { documentNumber: document, documentFirstPaintedAt } = screencast.page;
    if (
      screencast.reportedDocumentNumber === document ||
      documentFirstPaintedAt === undefined ||
      this._newestFrameEpochSeconds * 1000 < documentFirstPaintedAt - maxPictureAgeAtFirstPaintMs
    )
      return;
    screencast.reportedDocumentNumber = document;
    this._sentPictureHistory.markNewestAsFirstOfDocument();
    // Fails if the page has moved on meanwhile.
    screencast.page.callPageScript("acceptUncheckedPresses", []).catch(() => undefined);
    this._sendEvent({
      is: "document",
      view: screencast.shownView.clientViewNumber,
      document,
      from: this._lastPictureNumber,
      isLed: screencast.page.isAppNavigationPending,
    });
  }

  /**
   * Restarts the screencast if no picture comes that was made after `since`, in epoch milliseconds. An older picture
   * may still show the former page.
   */
  private _restartIfNoPicture(screencast: Screencast, attempt = 1, since = Date.now()) {
    // Two restarts at a time would interrupt each other's pictures.
    clearTimeout(this._missingPictureTimer);
    this._missingPictureTimer = setTimeout(
      () => {
        if (
          this._screencast !== screencast ||
          this._newestFrameEpochSeconds * 1000 > since ||
          attempt >= maxScreencastStarts
        )
          return;
        this._restartScreencast(screencast, screencast.hasReducedResolution);
        this._restartIfNoPicture(screencast, attempt + 1);
      },
      firstPictureTimeoutMs * 2 ** (attempt - 1),
    );
    this._missingPictureTimer.unref();
  }

  private _startScreencast({ page, shownView, hasReducedResolution }: Screencast) {
    this._engineFrameNumbersToAcknowledge = [];
    this._lastDrawnPictureNumber = this._lastPictureNumber;
    this._newestFrameEpochSeconds = 0;
    const { width, height } = shownView;
    page.session.post("Page.startScreencast", {
      format: "jpeg",
      maxFramesInFlight: 2,
      ...(hasReducedResolution
        ? {
            quality: 60,
            maxWidth: Math.round(width * this._scrollingPixelRatio),
            maxHeight: Math.round(height * this._scrollingPixelRatio),
          }
        : { quality: 80 }),
    });
  }

  /**
   * Adapts the resolution after each second of scrolling, to as much detail as the machine and the connection can
   * transfer.
   */
  private _adaptScrollingPixelRatio(screencast: Screencast) {
    if (!screencast.hasReducedResolution || performance.now() - this._lastScrollAt > sharpPictureAfterScrollMs)
      this._frameTimes = [];
    this._frameTimes.push(performance.now());
    const [first = 0] = this._frameTimes;
    const seconds = (performance.now() - first) / 1000;
    if (seconds < 1) return;
    const rate = this._frameTimes.length / seconds;
    this._frameTimes = [];
    if (rate > 54)
      this._scrollingPixelRatio = Math.min(
        this._scrollingPixelRatio * 1.2,
        choosePixelRatioForView(screencast.shownView),
      );
    else if (rate < 40) this._scrollingPixelRatio = Math.max(this._scrollingPixelRatio / 1.2, minScrollingPixelRatio);
  }

  private _restartScreencast(screencast: Screencast, hasReducedResolution: boolean) {
    screencast.hasReducedResolution = hasReducedResolution;
    screencast.page.session.post("Page.stopScreencast");
    this._startScreencast(screencast);
  }

  private _onFrame({ data, metadata, sessionId }: EventParams<"Page.screencastFrame">) {
    const screencast = this._screencast;
    if (!screencast) return;
    const { pageScaleFactor, scrollOffsetX, scrollOffsetY, deviceWidth, deviceHeight, timestamp = 0 } = metadata;
    const jpeg = Buffer.from(data, "base64");
    const { width, height } = readJpegSize(jpeg);
    // Skips pictures that still have the proportions of the old size after a resize.
    const hasOldProportions = Math.abs((width / height) * (deviceHeight / deviceWidth) - 1) > 0.02;
    // Skips pictures that are older than the last one. The engine encodes two at a time, and the newer one may be ready
    // first.
    const isOlderThanLast = timestamp < this._newestFrameEpochSeconds;
    if (hasOldProportions || isOlderThanLast) {
      this._acknowledgeFrame(screencast, sessionId);
      // The engine may have skipped a change while this picture and a newer one were unacknowledged.
      this._mayHaveMissedChange = true;
      if (isOlderThanLast && this._engineFrameNumbersToAcknowledge.length === 0) this._restartIfNoPicture(screencast);
      return;
    }
    this._newestFrameEpochSeconds = timestamp;
    // While two pictures are unacknowledged, the engine skips changes and never sends them later.
    this._mayHaveMissedChange =
      this._engineFrameNumbersToAcknowledge.length > 0 || timestamp * 1000 < this._engineReadyForFrameSince;
    const { inputHandler } = screencast;
    const isFirst = inputHandler.scrollXInLastPicture === undefined;
    const hasMoved =
      scrollOffsetX !== inputHandler.scrollXInLastPicture ||
      scrollOffsetY !== inputHandler.scrollYInLastPicture ||
      pageScaleFactor !== inputHandler.pageScaleInLastPicture;
    if (hasMoved) {
      inputHandler.scrollXInLastPicture = scrollOffsetX;
      inputHandler.scrollYInLastPicture = scrollOffsetY;
      inputHandler.pageScaleInLastPicture = pageScaleFactor;
      if (!inputHandler.hasFingerDown) inputHandler.pageScale = pageScaleFactor;
      if (!isFirst) this._reduceResolutionWhileScrolling(screencast);
    }
    this._adaptScrollingPixelRatio(screencast);
    // Skips a picture that equals the last one. The engine also sends pictures of unchanged pages.
    if (hasMoved || data !== this._lastJpegBase64) {
      const picture = {
        view: screencast.shownView.clientViewNumber,
        picture: ++this._lastPictureNumber,
        width: deviceWidth,
        height: deviceHeight,
        pageScale: pageScaleFactor,
        scrollX: scrollOffsetX,
        scrollY: scrollOffsetY,
      };
      this._sentPictureHistory.rememberPicture(this._lastPictureNumber, timestamp * 1000);
      this._socket.send(encodePicture(picture, jpeg));
    } else this._sentPictureHistory.markNewestAsStillMatchingPage(timestamp * 1000);
    this._lastJpegBase64 = data;
    this._reportDocumentIfInPicture(screencast);
    this._engineFrameNumbersToAcknowledge.push(sessionId);
    // The engine makes no further pictures until one of the two is acknowledged, so changes from now on stay unseen.
    if (this._engineFrameNumbersToAcknowledge.length > 1) this._sentPictureHistory.markNewestAsOutdated(Date.now());
    this._acknowledgeDueFramesOrSharpen();
  }

  /**
   * Acknowledges pictures, so that the engine makes new ones: at once after user input, otherwise at intervals. Limits
   * the pictures on their way, as a slow connection would otherwise show ever older ones. After scrolling, returns to
   * the full resolution.
   */
  private _acknowledgeDueFramesOrSharpen() {
    clearTimeout(this._acknowledgeOrSharpenTimer);
    const screencast = this._screencast;
    if (!screencast) return;
    const now = performance.now();
    const maxPicturesInTransit = 2 + Math.min(6, Math.floor(this._roundTripMs / 16));
    const isAtFullFrameRate = now - Math.max(this._lastInputAt, this._lastScrollAt) < fullFrameRateDurationMs;
    while (
      this._engineFrameNumbersToAcknowledge.length > 0 &&
      this._lastPictureNumber - this._lastDrawnPictureNumber < maxPicturesInTransit
    ) {
      const waitMs = isAtFullFrameRate ? 0 : this._lastAcknowledgedToEngineAt + minPictureIntervalWithoutInputMs - now;
      if (waitMs > 0) {
        this._acknowledgeOrSharpenTimer = setTimeout(() => this._acknowledgeDueFramesOrSharpen(), waitMs);
        return;
      }
      this._lastAcknowledgedToEngineAt = now;
      this._acknowledgeFrame(screencast, this._engineFrameNumbersToAcknowledge.shift()!);
      if (this._mayHaveMissedChange && this._engineFrameNumbersToAcknowledge.length === 0)
        this._restartIfNoPicture(screencast);
    }
    if (!screencast.hasReducedResolution) return;
    const sharpPictureInMs = sharpPictureAfterScrollMs - (now - this._lastScrollAt);
    if (sharpPictureInMs <= 0) this._restartScreencast(screencast, false);
    else this._acknowledgeOrSharpenTimer = setTimeout(() => this._acknowledgeDueFramesOrSharpen(), sharpPictureInMs);
  }

  /** Acknowledges a picture, so that the engine can make another one. */
  private _acknowledgeFrame(screencast: Screencast, sessionId: number) {
    this._engineReadyForFrameSince = Number.POSITIVE_INFINITY;
    const onAcknowledged = () => {
      this._engineReadyForFrameSince = Date.now();
    };
    screencast.page.session.send("Page.screencastFrameAck", { sessionId }).then(onAcknowledged, onAcknowledged);
  }

  /** Reduces the resolution while the page scrolls, so that pictures arrive sooner. */
  private _reduceResolutionWhileScrolling(screencast: Screencast) {
    this._lastScrollAt = performance.now();
    if (!screencast.hasReducedResolution) this._restartScreencast(screencast, true);
  }

  private async _handleLongPress(screencast: Screencast, { x, y }: LongPressRequest) {
    const { clientViewNumber: view } = screencast.shownView;
    const { page, inputHandler } = screencast;
    const shiftOrMiss = await screencast.pressQueue.lastPressShiftOrMissPromise;
    if (typeof shiftOrMiss === "string") return;
    const { world, point } = await page.pictureToPressedFramePoint(x + shiftOrMiss.dx, y + shiftOrMiss.dy);
    const { gestureNumber, focusedWorld } = inputHandler;
    const longPressResult = await page.callPageScript("selectWordOrDescribeLink", point, world);
    if (!longPressResult) return;
    const { hit, editable, isHandledByApp } = longPressResult;
    if (isHandledByApp) inputHandler.cancelTouch(gestureNumber);
    const isFocusInOtherDocument = focusedWorld && focusedWorld.frameId !== (world?.frameId ?? page.targetId);
    // Removes the focus from a field in another document, as copying would otherwise still use that field.
    if (isFocusInOtherDocument && isHandledByApp && hit.type === 0 && !editable)
      await page.callPageScript("blurFocusedElement", [], focusedWorld);
    this._sendEvent({ is: "held", view, hit, editable, takes: isHandledByApp });
  }

  private async _offerCtrlWheelToPage(
    { shownView, page }: Screencast,
    { x, y, deltaX, deltaY }: Extract<LiveViewRequest, { is: "wheel" }>,
  ) {
    const isHandled = (await page.callPageScript("dispatchCtrlWheel", [x, y, deltaX, deltaY])) === true;
    this._sendEvent({ is: "ctrlWheel", view: shownView.clientViewNumber, isHandled });
  }

  private async _sendCursorWithImages({ shownView, page }: Screencast, cursor: string) {
    const cursorWithImages = await embedCursorImages(cursor, page);
    // Skips the cursor if the mouse has moved on meanwhile.
    if (this._lastCursor === cursor)
      this._sendEvent({ is: "cursor", view: shownView.clientViewNumber, cursor: cursorWithImages });
  }

  private _onScriptMessageForLiveView(message: LiveViewScriptMessage, world: JavaScriptWorld) {
    const screencast = this._screencast;
    if (!screencast) return;
    const { clientViewNumber: view } = screencast.shownView;
    const { inputHandler } = screencast;
    if (message.is === "scale") {
      inputHandler.pageScale = message.scale;
      return;
    }
    if (message.is === "fullScreen") {
      if (!message.isFullScreen) this._engine.redoLayoutAfterFullScreen(screencast.page);
      return;
    }
    if (message.is === "cursor") {
      this._lastCursor = message.cursor;
      if (message.cursor.includes("url(")) {
        unawaited(this._sendCursorWithImages(screencast, message.cursor), "pictures");
        return;
      }
    }
    if (message.is === "pressed") return;
    if (message.is === "pulls") {
      if (!inputHandler.scrollYInLastPicture) this._sendEvent({ is: "pull", view });
      return;
    }
    if (message.is === "focus") {
      inputHandler.focusedWorld = message.field ? world : undefined;
      const reportFocus = () => this._sendEvent({ ...message, view, turn: inputHandler.lastHandledTypedInputNumber });
      // Repeats the message when all typed input is handled, as the page may report the focus before the engine
      // confirms the input.
      inputHandler.onAllTypingHandled = reportFocus;
      reportFocus();
      return;
    }
    if (message.is === "list" || message.is === "picker") inputHandler.openPickerWorld = world;
    if (message.is === "copied" && message.text)
      this._engine.plainTextOfFormattedCopy = message.isFormatted ? message.text : "";
    this._sendEvent({ ...message, view } as LiveViewEvent);
  }
}
