import type { LiveViewEvent, LiveViewRequest } from "../../src/platform/live_view_protocol.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { embedCursorImages } from "./cursor_images.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { Engine } from "./engine.ts";
import type { PageInput } from "./input.ts";
import type { Page } from "./page.ts";
import type { LiveViewScriptMessage } from "./page_script_messages.ts";
import type { PressQueue } from "./press_queue.ts";

type LongPressRequest = Extract<LiveViewRequest, { is: "hold" }>;
type WheelRequest = Extract<LiveViewRequest, { is: "wheel" }>;

interface ShownPageMessagesOptions {
  page: Page;
  inputHandler: PageInput;
  pressQueue: PressQueue;
  /** Number that the client has given the page's view. */
  clientViewNumber: number;
  engine: Engine;
  sendEvent(event: LiveViewEvent): void;
  isPageScrolledDown(): boolean;
}

/**
 * Tells the client what its pictures of the shown page lack: the focused field, the selection, open lists, the mouse
 * cursor, and what lies under a long press.
 */
export class ShownPageMessages {
  private readonly _options: ShownPageMessagesOptions;
  private readonly _removers: (() => void)[];
  /** The mouse cursor that the page reported last. */
  private _lastCursor = "";

  constructor(options: ShownPageMessagesOptions) {
    this._options = options;
    const { page } = options;
    this._removers = [
      page.events.on("liveViewMessage", ({ message, world }) => this._onPageMessage(message, world)),
      page.events.on("appNavigationStartOrEnd", () => this._reportAppNavigation()),
      page.session.on("Page.frameNavigated", ({ frame }) => {
        if (!frame.parentId) this._reportLostFocusAndSelection();
      }),
    ];
    page.requestFieldsAndSelection();
    // Reports a navigation that is under way, as the user may still see the old document, whose input is ignored.
    if (page.navigation.isAppOpeningOtherAddress) this._reportAppNavigation();
  }

  stop() {
    for (const remove of this._removers) remove();
  }

  async handleLongPress({ x, y }: LongPressRequest) {
    const { page, inputHandler, pressQueue, clientViewNumber: view } = this._options;
    const checkResult = await pressQueue.lastCheckResultPromise;
    if (typeof checkResult === "string") return;
    const { world, point } = await page.pictureToPressedFramePoint(x + checkResult.dx, y + checkResult.dy);
    const { gestureNumber, focusedFieldWorld } = inputHandler;
    const longPressResult = await page.callPageScript("selectWordOrDescribeLink", point, world);
    if (!longPressResult) return;
    const { hit, editable, isHandledByApp } = longPressResult;
    if (isHandledByApp) inputHandler.cancelTouch(gestureNumber);
    const isFocusInOtherDocument = focusedFieldWorld && focusedFieldWorld.frameId !== (world?.frameId ?? page.targetId);
    // Removes the focus from a field in another document, as copying would otherwise still use that field.
    if (isFocusInOtherDocument && isHandledByApp && hit.type === 0 && !editable)
      await page.callPageScript("blurFocusedElement", [], focusedFieldWorld);
    this._options.sendEvent({ is: "held", view, hit, editable, takes: isHandledByApp });
  }

  async offerCtrlWheelToPage({ x, y, deltaX, deltaY }: WheelRequest) {
    const { page, clientViewNumber: view, sendEvent } = this._options;
    const isHandled = (await page.callPageScript("dispatchCtrlWheel", [x, y, deltaX, deltaY])) === true;
    sendEvent({ is: "ctrlWheel", view, isHandled });
  }

  private _reportAppNavigation() {
    const { page, clientViewNumber: view, sendEvent } = this._options;
    sendEvent({ is: "appNavigation", view, isPending: page.navigation.isAppOpeningOtherAddress });
  }

  /**
   * Tells the client that no field has the focus, nothing is selected and no list is open. A replaced document doesn't
   * report that.
   */
  private _reportLostFocusAndSelection() {
    const { inputHandler, clientViewNumber: view, sendEvent } = this._options;
    inputHandler.focusedFieldWorld = undefined;
    inputHandler.openPickerWorld = undefined;
    inputHandler.onAllTypingHandled = undefined;
    sendEvent({ is: "focus", view, field: null });
    sendEvent({ is: "selection", view, selection: null });
    sendEvent({ is: "listGone", view });
  }

  private _onPageMessage(message: LiveViewScriptMessage, world: JavaScriptWorld) {
    const { page, inputHandler, clientViewNumber: view, engine, sendEvent } = this._options;
    switch (message.is) {
      case "pressed":
        return;
      case "scale":
        inputHandler.pageScale = message.scale;
        return;
      case "fullScreen":
        if (!message.isFullScreen) engine.redoLayoutAfterFullScreen(page);
        return;
      case "pulls":
        if (!this._options.isPageScrolledDown()) sendEvent({ is: "pull", view });
        return;
      case "focus": {
        inputHandler.focusedFieldWorld = message.field ? world : undefined;
        const reportFocus = () =>
          sendEvent({ ...message, view, typedInputNumber: inputHandler.lastHandledTypedInputNumber });
        // Repeats the message when all typed input is handled, as the page may report the focus before the engine
        // confirms the input.
        inputHandler.onAllTypingHandled = reportFocus;
        reportFocus();
        return;
      }
      case "cursor":
        this._lastCursor = message.cursor;
        if (message.cursor.includes("url(")) unawaited(this._sendCursorWithImages(message.cursor), "pictures");
        else sendEvent({ ...message, view });
        return;
      case "list":
      case "picker":
        inputHandler.openPickerWorld = world;
        break;
      case "copied":
        if (message.text) engine.plainTextOfFormattedCopy = message.isFormatted ? message.text : "";
    }
    sendEvent({ ...message, view } as LiveViewEvent);
  }

  private async _sendCursorWithImages(cursor: string) {
    const { page, clientViewNumber: view, sendEvent } = this._options;
    const cursorWithImages = await embedCursorImages(cursor, page);
    // Skips the cursor if the mouse has moved on meanwhile.
    if (this._lastCursor === cursor) sendEvent({ is: "cursor", view, cursor: cursorWithImages });
  }
}
