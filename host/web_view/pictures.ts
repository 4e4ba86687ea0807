import type { WebSocket } from "ws";
import type { LiveViewEvent, LiveViewRequest } from "../../src/platform/live_view_protocol.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { Engine } from "./engine.ts";
import { controlModifier, PageInput, type UserInputRequest } from "./input.ts";
import type { Page } from "./page.ts";
import { choosePixelRatioForView, PictureStream, type ShownView } from "./picture_stream.ts";
import { PressCheck } from "./press_check.ts";
import { PressQueue } from "./press_queue.ts";
import { ShownPageMessages } from "./shown_page_messages.ts";

const pageSwitchTimeoutMs = 3000;
/** Delay before another attempt to show a page after a failure. */
const pageSwitchRetryDelayMs = 200;
/** Maximum age of input that waits until its page has come to the front or changed its size. Older input is dropped. */
const maxEarlyInputWaitMs = 5000;

/**
 * Maximum size of the data that wait for a slow client, in bytes. A web page can send events endlessly, such as changes
 * of a field with a long text.
 */
const maxUnsentBytes = 50_000_000;

type InputRequest = UserInputRequest | Extract<LiveViewRequest, { is: "hold" }>;

/** The page whose pictures the user sees, and what passes the user's input to it. */
interface LivePage {
  shownView: ShownView;
  page: Page;
  inputHandler: PageInput;
  pressQueue: PressQueue;
  messages: ShownPageMessages;
}

/** Whether the user saw the page's current document, not a former one or one that the app is replacing. */
const isForCurrentDocument = ({ page }: LivePage, { seen }: LiveViewRequest) =>
  !page.navigation.isAppOpeningOtherAddress && seen?.document === page.navigation.documentNumber;

/**
 * Whether the user touches, clicks, scrolls or types in the page. False for a mouse that only moves, and for released
 * keys, which may belong to a shortcut of the app.
 */
const isPageUse = (request: InputRequest) =>
  request.is !== "blur" &&
  (!("type" in request) ||
    request.type === "start" ||
    request.type === "down" ||
    (request.is === "touch" && request.type === "move"));

/** For each client, the numbers of the last text and the last press that it has sent on any connection. */
const lastInputNumbersByClientId = new Map<string, { textNumber: number; pressNumber: number }>();

/**
 * Returns "repeated" for a text that the client has sent again although it had already arrived, and "misdirected" for a
 * text that was typed after a lost press. Such a text would go into the wrong field, for example a password into the
 * name.
 */
function findReasonToIgnore(
  { textNumber, pressNumber = 0 }: LiveViewRequest,
  clientId: string,
): "repeated" | "misdirected" | undefined {
  const last = lastInputNumbersByClientId.get(clientId) ?? { textNumber: 0, pressNumber: 0 };
  lastInputNumbersByClientId.set(clientId, last);
  if (textNumber === undefined) {
    last.pressNumber = pressNumber || last.pressNumber;
    return undefined;
  }
  if (textNumber <= last.textNumber) return "repeated";
  last.textNumber = textNumber;
  return pressNumber === last.pressNumber ? undefined : "misdirected";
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
      const reasonToIgnore = findReasonToIgnore(request, clientId);
      if (!reasonToIgnore) connection.handleClientRequest(request);
      else if (reasonToIgnore === "misdirected") connection.reportLostPress(request.view);
    } catch (error) {
      log(`pictures: ${errorText(error)}`, "browser");
    }
  });
  socket.on("close", () => connection.end());
  socket.on("error", () => socket.terminate());
}

/**
 * Connects a client with the page that it shows.
 *
 * - **A picture gets out:** `PictureStream` sends what the engine draws of the topmost view's page.
 * - **A tap gets in:** `PressQueue` holds it until `PressCheck` has found the element that the user saw, and then passes
 *   it to `PageInput`, which sends it to the engine. Keys and text wait for the taps before them, the wheel doesn't.
 * - **A tap while the page is reloading** goes to the old document until the new one replaces it. After that, a tap on
 *   the old picture only counts if it repeats the last tap and an equal button lies there again.
 * - **A tap while the app leads the page to another address** is dropped, and the client says so.
 */
class PictureConnection {
  private readonly _engine: Engine;
  private readonly _socket: WebSocket;
  private readonly _removePageCreatedOrShownListener: () => void;
  private readonly _pictureStream: PictureStream;
  private readonly _pressCheck: PressCheck;
  /** All views that the client shows, the topmost last. Only the topmost one gets new pictures. */
  private _shownViewsTopmostLast: ShownView[] = [];
  /** Undefined until the topmost view's page is ready. */
  private _livePage: LivePage | undefined;
  private _isSwitchingView = false;
  private _shouldSwitchAgain = false;
  private _viewSwitchCount = 0;
  /** User input for the topmost view that came before its page was ready. */
  private _earlyInput: { request: InputRequest; at: number }[] = [];
  /** Whether the middle button made the last mouse press. */
  private _wasLastMousePressMiddle = false;

  constructor(engine: Engine, socket: WebSocket) {
    this._engine = engine;
    this._socket = socket;
    this._pictureStream = new PictureStream(socket, this._sendEvent, (pageScale) => {
      // While fingers are down, the page reports its zoom sooner than its pictures do.
      const inputHandler = this._livePage?.inputHandler;
      if (inputHandler && !inputHandler.hasFingerDown) inputHandler.pageScale = pageScale;
    });
    this._pressCheck = new PressCheck(this._pictureStream.history);
    this._removePageCreatedOrShownListener = engine.addPageCreatedOrShownListener(() =>
      this._scheduleSwitchToTopmostView(),
    );
  }

  end() {
    this._shownViewsTopmostLast = [];
    this._removePageCreatedOrShownListener();
    this._scheduleSwitchToTopmostView();
    this._pictureStream.end();
  }

  handleClientRequest(request: LiveViewRequest) {
    if (request.is === "show") this._showView(request);
    else if (request.is === "hide") this._hideView(request.view);
    else if (request.is === "drawn") this._pictureStream.onPictureDrawn(request.picture, request.sentAt);
    else if (this._livePage?.shownView.clientViewNumber === request.view && this._livePage.page.isInFront)
      this._handleInput(this._livePage, request);
    else if (request.is === "blur") this._blurFieldOfHiddenPage(request.view);
    else if (this._shownViewsTopmostLast.at(-1)?.clientViewNumber === request.view)
      this._earlyInput = [...this._takeEarlyInput(), { request, at: performance.now() }];
  }

  reportLostPress(view: number) {
    this._sendEvent({ is: "missed", view, reason: "disconnected" });
  }

  private _handleInput(livePage: LivePage, request: InputRequest) {
    const { page, inputHandler, pressQueue, messages } = livePage;
    if (isPageUse(request)) page.navigation.scrollPositions.onPageUsed();
    this._pictureStream.onUserInput(request.is === "wheel" || (request.is === "touch" && request.type === "move"));
    if (request.is === "touch") pressQueue.sendOrQueueRequest(request);
    else if (request.is === "mouse") {
      // Skips the check for the press after a middle click. On Windows, a middle click starts scrolling and the next
      // press ends it, but the check would drop that press, as everything has moved.
      const mayEndMiddleClickScrolling =
        request.type === "down" && this._wasLastMousePressMiddle && isForCurrentDocument(livePage, request);
      if (request.type === "down") this._wasLastMousePressMiddle = request.button === "middle";
      if (mayEndMiddleClickScrolling) pressQueue.runAfterPresses(() => inputHandler.sendRequest(request));
      else pressQueue.sendOrQueueRequest(request);
    } else if (request.is === "wheel") {
      if (request.modifiers & controlModifier) unawaited(messages.offerCtrlWheelToPage(request), "pictures");
      else inputHandler.sendRequest(request);
    } else {
      // Handles keys, typed text, editing commands and long presses.
      pressQueue.runAfterPresses(() => {
        if (!isForCurrentDocument(livePage, request)) return;
        if (request.is === "hold") unawaited(messages.handleLongPress(request), "pictures");
        else inputHandler.sendRequest(request);
      });
    }
  }

  /** Removes the focus from a page that was paused or covered by another one before the client's request arrived. */
  private _blurFieldOfHiddenPage(clientViewNumber: number) {
    const shownView = this._shownViewsTopmostLast.find((one) => one.clientViewNumber === clientViewNumber);
    const page = this._engine.views.get(shownView?.id ?? "")?.page;
    if (page) unawaited(page.blurFocusedField(), "pictures");
  }

  private _sendEvent = (event: LiveViewEvent) => {
    if (this._socket.bufferedAmount > maxUnsentBytes) this._socket.terminate();
    else if (this._socket.readyState === 1) this._socket.send(JSON.stringify(event));
  };

  private _showView({ view, id, width, height, ratio, hasMouse = false }: Extract<LiveViewRequest, { is: "show" }>) {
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
  }

  private _hideView(clientViewNumber: number) {
    this._shownViewsTopmostLast = this._shownViewsTopmostLast.filter(
      (one) => one.clientViewNumber !== clientViewNumber,
    );
    this._scheduleSwitchToTopmostView();
  }

  /** Starts the pictures of the topmost view and stops any other. Changes that come meanwhile cause one more run. */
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
    const previousLivePage = this._livePage;
    if (
      previousLivePage &&
      (previousLivePage.page !== page || previousLivePage.shownView !== shownView || page?.isClosed)
    ) {
      this._livePage = undefined;
      this._pictureStream.stop();
      previousLivePage.messages.stop();
    }
    if (shownView) engine.setHasMouse(shownView.hasMouse);
    if (!shownView || !view || !page || page.isClosed) {
      if (!shownView && previousLivePage) await engine.showView(undefined);
      return;
    }
    if (!this._livePage) {
      await engine.setViewSize({ ...shownView, ratio: choosePixelRatioForView(shownView) }, page);
      await engine.showView(view);
      // Stops if this run took too long and a newer one has replaced it.
      if (switchNumber !== this._viewSwitchCount) return;
      this._livePage = this._createLivePage(
        page,
        shownView,
        previousLivePage?.page === page ? previousLivePage : undefined,
      );
      this._pictureStream.start(page, shownView);
    }
    if (page.isInFront) for (const { request } of this._takeEarlyInput()) this.handleClientRequest(request);
  }

  /** `previousLivePage`: the same page with another size. Its input goes on, as the user may have a finger down. */
  private _createLivePage(page: Page, shownView: ShownView, previousLivePage: LivePage | undefined): LivePage {
    const { clientViewNumber } = shownView;
    const inputHandler = previousLivePage?.inputHandler ?? new PageInput(page, this._engine);
    const pressQueue =
      previousLivePage?.pressQueue ??
      new PressQueue(
        (request) => inputHandler.sendRequest(request),
        (x, y, seen, sentAt) => this._pressCheck.findPressedElementMovement(page, x, y, seen, sentAt),
        (reason) => {
          // The client may show the same page under another number by then.
          const view = this._livePage?.shownView.clientViewNumber ?? clientViewNumber;
          // Asks the page only if there is a field to leave, as all later touches wait for the answer.
          if (reason !== "scrolls" && inputHandler.focusedFieldWorld) inputHandler.leaveFieldAfterDroppedPress();
          this._sendEvent({ is: "missed", view, reason: reason === "missed" ? undefined : reason });
        },
      );
    const messages = new ShownPageMessages({
      page,
      inputHandler,
      pressQueue,
      clientViewNumber,
      engine: this._engine,
      sendEvent: this._sendEvent,
      isPageScrolledDown: () => this._pictureStream.isPageScrolledDown,
    });
    return { shownView, page, inputHandler, pressQueue, messages };
  }

  private _takeEarlyInput() {
    const since = performance.now() - maxEarlyInputWaitMs;
    return this._earlyInput.splice(0).filter(({ at }) => at > since);
  }
}
