import type { LiveViewRequest, ModifierKeys, TouchPoint } from "../../src/platform/live_view_protocol.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { Page } from "./page.ts";

export type UserInputRequest = Exclude<LiveViewRequest, { is: "show" | "hide" | "drawn" | "hold" }>;

/** Editing commands for shortcuts with Ctrl or Command, which an engine without a window doesn't know. */
const shortcutCommands: Record<string, string> = { a: "selectAll", c: "copy", x: "cut", z: "undo", y: "redo" };
/** Editing commands for the Command key of a Mac, which macOS normally translates. */
const macCommands: Record<string, string> = {
  ArrowLeft: "moveToLeftEndOfLine",
  ArrowRight: "moveToRightEndOfLine",
  ArrowUp: "moveToBeginningOfDocument",
  ArrowDown: "moveToEndOfDocument",
  Backspace: "deleteToBeginningOfLine",
};
export const controlModifier = 2;
const [metaModifier, shiftModifier] = [4, 8];
/** Maximum movement of a tap in pixels. A finger that moves further scrolls. */
const maxTapDistance = 10;
/** Maximum time that typed input waits for the page before the next input is sent. */
const typedInputTimeoutMs = 10_000;
/** Number of gestures whose delays tell the difference between the client's clock and the host's. */
const measuredGestureCount = 10;
/** Maximum delay of a touch. A longer one means that a device has slept, in which its clock stood still. */
const maxTouchDelayMs = 1000;

/** Whether this click or key press would open a link in a new tab. */
const canOpenLinkInNewTab = (
  request: UserInputRequest,
): request is Extract<UserInputRequest, { modifiers: ModifierKeys }> => {
  if (request.is !== "mouse" && request.is !== "key") return false;
  const hasModifier = (request.modifiers & (controlModifier | metaModifier | shiftModifier)) !== 0;
  if (request.is === "key") return request.type === "down" && request.key === "Enter" && hasModifier;
  return request.type === "up" && (request.button === "middle" || (request.button === "left" && hasModifier));
};

/**
 * Replaces Control and Command by the one of them that opens links in a new tab on the host's system. The user's
 * computer may be of another kind.
 */
const toEngineClickModifiers = (modifiers: ModifierKeys): ModifierKeys =>
  (modifiers & (controlModifier | metaModifier)) === 0
    ? modifiers
    : (modifiers & ~(controlModifier | metaModifier)) |
      (process.platform === "darwin" ? metaModifier : controlModifier);

/** Removes whitespace, to compare texts from a clipboard: some devices change line ends and spaces. */
const removeWhitespace = (text: string) => text.replace(/\s+/g, "");

/** Sends the user's touches, clicks and keys to one page. */
export class PageInput {
  /** Zoom of the page. Converts positions in the picture to the page's own pixels, which the engine expects. */
  pageScale = 1;
  /** Whether fingers are down. They may zoom, which the page then reports sooner than its pictures do. */
  hasFingerDown = false;
  /** Number of the current gesture, which lasts from the first finger down to the last finger up. */
  gestureNumber = 0;
  private _isGestureCancelled = false;
  /** The document with the focused field, and the document with the open list or picker. */
  focusedFieldWorld: JavaScriptWorld | undefined;
  openPickerWorld: JavaScriptWorld | undefined;
  private readonly _page: Page;
  private readonly _engineClipboardInfo: { plainTextOfFormattedCopy: string };
  /** The only finger on the screen, as long as its touch may still be a tap. */
  private _possibleTapStartPoint: TouchPoint | undefined;
  /** For each of the last gestures: how far the host's clock was ahead of the client's when the gesture arrived. */
  private _lastClockDifferencesMs: number[] = [];
  /** Number of the last typed input that the page has handled, and of the last one received from the client. */
  lastHandledTypedInputNumber: number | undefined;
  private _lastTypedInputNumber = 0;
  /** Called when the page has handled all typed input. */
  onAllTypingHandled: (() => void) | undefined;
  private _lastTapPromise: Promise<unknown> = Promise.resolve();
  private _lastKeyPromise: Promise<unknown> = Promise.resolve();
  private _typingQueue: Promise<unknown> = Promise.resolve();
  private _typingQueueLength = 0;
  /** Whether an input method is composing a word in the page, which the next inserted text replaces. */
  private _isComposing = false;

  /** `clipboard`: holds the plain text of the formatted content on the engine's clipboard. */
  constructor(page: Page, clipboard = { plainTextOfFormattedCopy: "" }) {
    this._page = page;
    this._engineClipboardInfo = clipboard;
  }

  sendRequest(request: UserInputRequest) {
    const page = this._page;
    const { session } = page;
    // Only taps, clicks and keys count as user actions, not moving fingers or wheels.
    const isTap = request.is === "touch" && this._trackTouchAndDetectTap(request);
    if (isTap || ((request.is === "mouse" || request.is === "key") && request.type === "down"))
      page.userActions.recordInput();
    if (canOpenLinkInNewTab(request)) page.userActions.recordNewTabPress((request.modifiers & shiftModifier) !== 0);
    switch (request.is) {
      case "touch": {
        const type = `touch${request.type[0]!.toUpperCase()}${request.type.slice(1)}` as "touchStart";
        const points = type.endsWith("Cancel") ? [] : request.points;
        const touchPoints = points.map(({ id, x, y }) => ({ id, x: x / this.pageScale, y: y / this.pageScale }));
        if (!this.hasFingerDown) {
          this.gestureNumber++;
          this._isGestureCancelled = false;
        }
        this.hasFingerDown = points.length > 0;
        if (this._isGestureCancelled) return;
        const timestamp = this._toHostSeconds(request);
        const touchEvent = { type, touchPoints, ...(timestamp ? { timestamp } : {}) };
        this._sendAfterTyping(() => {
          // Typed input waits for this tap, as the tap may move the focus to another field.
          if (isTap) this._lastTapPromise = session.send("Input.dispatchTouchEvent", touchEvent).catch(() => undefined);
          else session.post("Input.dispatchTouchEvent", touchEvent);
        });
        return;
      }
      case "mouse": {
        const mouseEvent = {
          type: request.type === "move" ? "mouseMoved" : request.type === "down" ? "mousePressed" : "mouseReleased",
          x: request.x / this.pageScale,
          y: request.y / this.pageScale,
          // Without a button, the engine would treat a drag as plain movement and select nothing.
          button: request.type === "move" && (request.buttons & 1) === 1 ? "left" : request.button,
          buttons: request.buttons,
          clickCount: request.clicks,
          modifiers: toEngineClickModifiers(request.modifiers),
        } as const;
        this._sendAfterTyping(() => session.post("Input.dispatchMouseEvent", mouseEvent));
        return;
      }
      case "wheel":
        session.post("Input.dispatchMouseEvent", {
          type: "mouseWheel",
          x: request.x / this.pageScale,
          y: request.y / this.pageScale,
          deltaX: request.deltaX,
          deltaY: request.deltaY,
          modifiers: request.modifiers,
        });
        return;
      case "listDone":
        if (request.chosen)
          this._runIgnoringErrors(() =>
            page.callPageScript("chooseOptions", [request.list, request.chosen!], this.openPickerWorld),
          );
        return;
      case "pickerDone":
        if (request.value !== null)
          this._runIgnoringErrors(() =>
            page.callPageScript("setPickerValue", [request.picker, request.value!], this.openPickerWorld),
          );
        return;
      default: {
        const typedInputNumber = "typedInputNumber" in request ? request.typedInputNumber : undefined;
        if (typedInputNumber !== undefined) this._lastTypedInputNumber = typedInputNumber;
        this._enqueueTyping(async () => {
          await this._sendKeyOrEditRequest(request);
          if (typedInputNumber === undefined) return;
          // Doesn't wait for the page here, so that further input can be sent.
          this._lastKeyPromise.then(() => this._onTypedInputHandled(typedInputNumber)).catch(() => undefined);
        });
      }
    }
  }

  /** Takes the focus from the field used before a press that was dropped, once that has all the text typed into it. */
  leaveFieldAfterDroppedPress() {
    this._enqueueTyping(async () => {
      await this._lastKeyPromise.catch(() => undefined);
      await this._page.callPageScript("leaveFieldAfterDroppedPress", []);
    });
  }

  /** Cancels the current touch in the page after a long press has opened a menu or selected text. */
  cancelTouch(gesture: number) {
    if (gesture !== this.gestureNumber || !this.hasFingerDown) return;
    this._isGestureCancelled = true;
    this._possibleTapStartPoint = undefined;
    this._sendAfterTyping(() =>
      this._page.session.post("Input.dispatchTouchEvent", { type: "touchCancel", touchPoints: [] }),
    );
  }

  /** Follows a finger that may be tapping. Returns whether this request completes a tap. */
  private _trackTouchAndDetectTap({ type, points }: Extract<UserInputRequest, { is: "touch" }>): boolean {
    const [first, second] = points;
    const tappingFinger = this._possibleTapStartPoint;
    if (type === "start") this._possibleTapStartPoint = second ? undefined : first;
    else if (
      type !== "move" ||
      (tappingFinger && first && Math.hypot(first.x - tappingFinger.x, first.y - tappingFinger.y) > maxTapDistance)
    ) {
      this._possibleTapStartPoint = undefined;
    }
    return type === "end" && tappingFinger !== undefined;
  }

  /**
   * Converts the time of a touch from the client's clock to the host's, in epoch seconds. Takes the smallest delay of the
   * last gestures as the difference between the clocks.
   */
  private _toHostSeconds({ type, points, time }: Extract<UserInputRequest, { is: "touch" }>): number | undefined {
    if (time === undefined) return undefined;
    if ((type === "start" && points.length === 1) || this._lastClockDifferencesMs.length === 0) {
      const differenceMs = Date.now() - time;
      if (differenceMs - Math.min(...this._lastClockDifferencesMs) > maxTouchDelayMs) this._lastClockDifferencesMs = [];
      this._lastClockDifferencesMs = [...this._lastClockDifferencesMs.slice(1 - measuredGestureCount), differenceMs];
    }
    return (time + Math.min(...this._lastClockDifferencesMs)) / 1000;
  }

  private _onTypedInputHandled(typedInputNumber: number) {
    this.lastHandledTypedInputNumber = typedInputNumber;
    if (typedInputNumber === this._lastTypedInputNumber) this.onAllTypingHandled?.();
  }

  /** Sends typed input in its order, although some of it waits for the page. */
  private _enqueueTyping(work: () => unknown) {
    this._typingQueueLength++;
    this._typingQueue = this._typingQueue
      .then(() => withTimeout(Promise.resolve(work()), typedInputTimeoutMs, new Error("the page took too long")))
      .catch(() => undefined)
      .finally(() => this._typingQueueLength--);
  }
  /**
   * Sends a touch or click after all input that was typed before it, as a button would otherwise submit a form without
   * the last text.
   */
  private _sendAfterTyping(send: () => void) {
    if (this._typingQueueLength === 0) send();
    else this._enqueueTyping(send);
  }
  private _runIgnoringErrors(work: () => Promise<unknown>) {
    work().catch(() => undefined);
  }

  private async _sendKeyOrEditRequest(
    request: Exclude<UserInputRequest, { is: "touch" | "mouse" | "wheel" | "listDone" | "pickerDone" }>,
  ) {
    const page = this._page;
    const { session } = page;
    await this._lastTapPromise;
    // Treats several lines as pasted. A phone's keyboard can paste, too, and reports that like typed text.
    const isPastedByKeyboard = request.is === "insert" && !this._isComposing && request.text.includes("\n");
    // Waits for earlier keys. Calls of page scripts take another way to the page and would overtake them, e.g. "cut"
    // the "select all" before it.
    const isKeyboardInput =
      request.is === "key" || request.is === "compose" || (request.is === "insert" && !isPastedByKeyboard);
    if (!isKeyboardInput) await this._lastKeyPromise.catch(() => undefined);
    switch (request.is) {
      case "key":
        this._sendKey(request);
        return;
      case "compose": {
        const { text, start, end } = request;
        const composition = { text, selectionStart: start, selectionEnd: end };
        this._isComposing = text !== "";
        this._wrapInKeyEvents(() => session.post("Input.imeSetComposition", composition));
        return;
      }
      case "insert":
        this._isComposing = false;
        if (isPastedByKeyboard) await this._paste(request.text);
        else this._wrapInKeyEvents(() => session.post("Input.insertText", { text: request.text }));
        return;
      case "caret":
        await page.callPageScript("moveFieldSelection", [request.startDelta, request.endDelta], this.focusedFieldWorld);
        return;
      case "blur":
        await page.callPageScript("blurFocusedElement", [], this.focusedFieldWorld);
        return;
      case "select": {
        const { world, point } = await page.pictureToPressedFramePoint(request.x, request.y);
        await page.callPageScript("moveSelectionEdge", [request.edge, ...point], world);
        return;
      }
      case "selectAll":
        await page.callPageScript("selectAll", [], this.focusedFieldWorld ?? page.pressedSubframeWorld);
        return;
      case "unselect":
        await page.callPageScript("clearSelection", [], this.focusedFieldWorld ?? page.pressedSubframeWorld);
        return;
      case "copy":
        if (
          (await page.callPageScript(
            "tryCopyOrCut",
            [request.cut],
            this.focusedFieldWorld ?? page.pressedSubframeWorld,
          )) === false
        )
          await this._runClipboardCommand(request.cut ? "cut" : "copy");
        return;
      case "paste":
        await this._paste(request.text, request.html);
    }
  }

  private async _paste(text: string, html?: string) {
    const { session } = this._page;
    const isCopiedHere =
      text !== "" && removeWhitespace(text) === removeWhitespace(this._engineClipboardInfo.plainTextOfFormattedCopy);
    const htmlToPaste = isCopiedHere && html !== "" ? "" : html || null;
    const pasteResult = await this._page.callPageScript(
      "pasteOrReturnHostStep",
      [text, htmlToPaste],
      this.focusedFieldWorld,
    );
    if (pasteResult === "text" && text) await session.send("Input.insertText", { text });
    if (pasteResult !== "whole") return;
    this._engineClipboardInfo.plainTextOfFormattedCopy = htmlToPaste === null ? "" : text;
    await this._runClipboardCommand("paste");
  }

  /**
   * Runs an editing command. The engine does that only with a key event, which our page scripts hide from the web page.
   */
  private async _runClipboardCommand(name: "copy" | "cut" | "paste") {
    const key = `${name[0]!.toUpperCase()}${name.slice(1)}`;
    await this._page.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key, commands: [name] });
  }

  /**
   * Sends key events without a name around written text, as the keyboards of phones do. Web pages that react to each
   * key would otherwise miss the text.
   */
  private _wrapInKeyEvents(write: () => void) {
    const { session } = this._page;
    const key = { key: "Unidentified", windowsVirtualKeyCode: 229 };
    session.post("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
    write();
    this._lastKeyPromise = session.send("Input.dispatchKeyEvent", { type: "keyUp", ...key });
  }

  private _sendKey({ type, key, code, keyCode, repeat, modifiers }: Extract<UserInputRequest, { is: "key" }>) {
    const isShortcut = (modifiers & (controlModifier | metaModifier)) !== 0;
    const text = key === "Enter" ? "\r" : key.length === 1 && !isShortcut ? key : undefined;
    // Reads the letter from the key code, as other alphabets have another `key`.
    const command = isShortcut ? shortcutCommands[String.fromCharCode(keyCode).toLowerCase()] : undefined;
    const moveCommand = modifiers & metaModifier ? macCommands[key] : undefined;
    this._lastKeyPromise = this._page.session.send("Input.dispatchKeyEvent", {
      type: type === "up" ? "keyUp" : text === undefined ? "rawKeyDown" : "keyDown",
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      autoRepeat: repeat,
      modifiers,
      ...(type === "down" && text !== undefined ? { text } : {}),
      ...(type === "down" && command
        ? { commands: [command === "undo" && modifiers & shiftModifier ? "redo" : command] }
        : {}),
      ...(type === "down" && moveCommand
        ? { commands: [modifiers & shiftModifier ? `${moveCommand}AndModifySelection` : moveCommand] }
        : {}),
    });
  }
}
