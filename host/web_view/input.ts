import type { PictureRequest, TouchPoint } from "../../src/platform/picture_wire.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { ScriptWorld } from "./documents.ts";
import type { Page } from "./page.ts";

export type InputRequest = Exclude<PictureRequest, { is: "show" | "hide" | "drawn" | "hold" }>;

/** Editing commands for shortcuts with Ctrl or Command, which an engine without a window doesn't know. */
const shortcuts: Record<string, string> = { a: "selectAll", c: "copy", x: "cut", z: "undo", y: "redo" };
/** Editing commands for the Command key of a Mac, which macOS normally translates. */
const byCommand: Record<string, string> = {
  ArrowLeft: "moveToLeftEndOfLine",
  ArrowRight: "moveToRightEndOfLine",
  ArrowUp: "moveToBeginningOfDocument",
  ArrowDown: "moveToEndOfDocument",
  Backspace: "deleteToBeginningOfLine",
};
const [control, meta, shift] = [2, 4, 8];
/** Maximum movement of a tap in pixels. A finger that moves further scrolls. */
const slop = 10;
/** Maximum time that typed input waits for the page before the next input is sent. */
const longestMs = 10_000;

/** Removes whitespace, to compare texts from a clipboard: some devices change line ends and spaces. */
const withoutSpaces = (text: string) => text.replace(/\s+/g, "");

/** Sends the user's touches, clicks and keys to one page. */
export class Input {
  /** Zoom of the page. Converts positions in the picture to the page's own pixels, which the engine expects. */
  scale = 1;
  /** Whether fingers are down. They may zoom, which the page then reports sooner than its pictures do. */
  isTouched = false;
  /** Number of the current gesture, which lasts from the first finger down to the last finger up. */
  gesture = 0;
  private _isTaken = false;
  drawnScale = 1;
  /** Scroll position in the last picture. Undefined before the first picture. */
  scrollX: number | undefined;
  scrollY: number | undefined;
  /** The document with the focused field, and the document with the open list or picker. */
  focused: ScriptWorld | undefined;
  opened: ScriptWorld | undefined;
  private readonly _page: Page;
  private readonly _clipboard: { copiedText: string };
  /** The only finger on the screen, as long as its touch may still be a tap. */
  private _finger: TouchPoint | undefined;
  private _apart = Number.POSITIVE_INFINITY;
  /** Number of the last typed input that the page has handled, and number of the last one sent. */
  turn: number | undefined;
  private _newest = 0;
  /** Called when the page has handled all typed input. */
  onTyped: (() => void) | undefined;
  private _tapped: Promise<unknown> = Promise.resolve();
  private _effect: Promise<unknown> = Promise.resolve();
  private _typed: Promise<unknown> = Promise.resolve();
  private _underWay = 0;

  /** `clipboard`: holds the plain text of the formatted content on the engine's clipboard. */
  constructor(page: Page, clipboard = { copiedText: "" }) {
    this._page = page;
    this._clipboard = clipboard;
  }

  play(request: InputRequest) {
    const page = this._page;
    const { session } = page;
    // Only taps, clicks and keys count as user actions, not moving fingers or wheels.
    const isTap = request.is === "touch" && this._isTap(request);
    if (isTap || ((request.is === "mouse" || request.is === "key") && request.type === "down")) page.recordUserInput();
    switch (request.is) {
      case "touch": {
        const type = `touch${request.type[0]!.toUpperCase()}${request.type.slice(1)}` as "touchStart";
        const points = type.endsWith("Cancel") ? [] : request.points;
        const touchPoints = points.map(({ id, x, y }) => ({ id, x: x / this.scale, y: y / this.scale }));
        if (!this.isTouched) {
          this.gesture++;
          this._isTaken = false;
        }
        this.isTouched = points.length > 0;
        if (this._isTaken) return;
        const timestamp = this._momentOf(request);
        const touch = { type, touchPoints, ...(timestamp ? { timestamp } : {}) };
        this._point(() => {
          // Typed input waits for this tap, as the tap may move the focus to another field.
          if (isTap) this._tapped = session.send("Input.dispatchTouchEvent", touch).catch(() => undefined);
          else session.post("Input.dispatchTouchEvent", touch);
        });
        return;
      }
      case "mouse": {
        const mouse = {
          type: request.type === "move" ? "mouseMoved" : request.type === "down" ? "mousePressed" : "mouseReleased",
          x: request.x / this.scale,
          y: request.y / this.scale,
          // Without a button, the engine would treat a drag as plain movement and select nothing.
          button: request.type === "move" && (request.buttons & 1) === 1 ? "left" : request.button,
          buttons: request.buttons,
          clickCount: request.clicks,
          modifiers: request.modifiers,
        } as const;
        this._point(() => session.post("Input.dispatchMouseEvent", mouse));
        return;
      }
      case "wheel":
        session.post("Input.dispatchMouseEvent", {
          type: "mouseWheel",
          x: request.x / this.scale,
          y: request.y / this.scale,
          deltaX: request.deltaX,
          deltaY: request.deltaY,
          modifiers: request.modifiers,
        });
        return;
      case "listDone":
        if (request.chosen)
          this._call(() => page.callPageScript("choose", [request.list, request.chosen!], this.opened));
        return;
      case "pickerDone":
        if (request.value !== null)
          this._call(() => page.callPageScript("pick", [request.picker, request.value!], this.opened));
        return;
      default: {
        const turn = "turn" in request ? request.turn : undefined;
        if (turn !== undefined) this._newest = turn;
        this._type(async () => {
          await this._write(request);
          if (turn === undefined) return;
          // Doesn't wait for the page here, so that further input can be sent.
          this._effect.then(() => this._took(turn)).catch(() => undefined);
        });
      }
    }
  }

  /** Cancels the current touch in the page after a long press has opened a menu or selected text. */
  takeTouch(gesture: number) {
    if (gesture !== this.gesture || !this.isTouched) return;
    this._isTaken = true;
    this._finger = undefined;
    this._point(() => this._page.session.post("Input.dispatchTouchEvent", { type: "touchCancel", touchPoints: [] }));
  }

  private _isTap({ type, points }: Extract<InputRequest, { is: "touch" }>): boolean {
    const [first, second] = points;
    const before = this._finger;
    if (type === "start") this._finger = second ? undefined : first;
    else if (type !== "move" || (before && first && Math.hypot(first.x - before.x, first.y - before.y) > slop)) {
      this._finger = undefined;
    }
    return type === "end" && before !== undefined;
  }

  /**
   * Converts the time of a touch from the client's clock to the host's, in epoch seconds. Takes the smallest delay so
   * far as the difference between the clocks.
   */
  private _momentOf({ type, points, time }: Extract<InputRequest, { is: "touch" }>): number | undefined {
    if (time === undefined) return undefined;
    if (type === "start" && points.length === 1) this._apart = Math.min(this._apart, Date.now() - time);
    return (time + this._apart) / 1000;
  }

  private _took(turn: number) {
    this.turn = turn;
    if (turn === this._newest) this.onTyped?.();
  }

  /** Sends typed input in its order, although some of it waits for the page. */
  private _type(work: () => unknown) {
    this._underWay++;
    this._typed = this._typed
      .then(() => withTimeout(Promise.resolve(work()), longestMs, new Error("the page took too long")))
      .catch(() => undefined)
      .finally(() => this._underWay--);
  }
  /**
   * Sends a touch or click after all input that was typed before it, as a button would otherwise submit a form without
   * the last text.
   */
  private _point(send: () => void) {
    if (this._underWay === 0) send();
    else this._type(send);
  }
  private _call(work: () => Promise<unknown>) {
    work().catch(() => undefined);
  }

  private async _write(
    request: Exclude<InputRequest, { is: "touch" | "mouse" | "wheel" | "listDone" | "pickerDone" }>,
  ) {
    const page = this._page;
    const { session } = page;
    await this._tapped;
    // Waits for earlier keys. Calls of page scripts take another way to the page and would overtake them, e.g. "cut"
    // the "select all" before it.
    const isInLine = request.is === "key" || request.is === "compose" || (request.is === "insert" && !request.replace);
    if (!isInLine) await this._effect.catch(() => undefined);
    switch (request.is) {
      case "key":
        this._key(request);
        return;
      case "compose": {
        const { text, start, end, replace } = request;
        const composed = {
          text,
          selectionStart: start,
          selectionEnd: end,
          ...(replace ? { replacementStart: replace.start, replacementEnd: replace.end } : {}),
        };
        this._byKeyboard(() => session.post("Input.imeSetComposition", composed));
        return;
      }
      case "insert":
        if (request.replace)
          await page.callPageScript("setCaret", [request.replace.start, request.replace.end], this.focused);
        this._byKeyboard(() => session.post("Input.insertText", { text: request.text }));
        return;
      case "caret":
        await page.callPageScript("setCaret", [request.start, request.end], this.focused);
        return;
      case "blur":
        await page.callPageScript("blur", [], this.focused);
        return;
      case "select": {
        const { place, point } = await page.locateInPressedFrame(request.x, request.y);
        await page.callPageScript("selectTo", [request.edge, ...point], place);
        return;
      }
      case "selectAll":
        await page.callPageScript("selectAll", [], this.focused ?? page.pressedFrame);
        return;
      case "unselect":
        await page.callPageScript("unselect", [], this.focused ?? page.pressedFrame);
        return;
      case "copy":
        if ((await page.callPageScript("copy", [request.cut], this.focused ?? page.pressedFrame)) === false)
          await this._command(request.cut ? "cut" : "copy");
        return;
      case "paste":
        await this._paste(request.text, request.html);
    }
  }

  private async _paste(text: string, html: string | undefined) {
    const { session } = this._page;
    const isCopiedHere = text !== "" && withoutSpaces(text) === withoutSpaces(this._clipboard.copiedText);
    const formatted = isCopiedHere && html !== "" ? "" : html || null;
    const how = await this._page.callPageScript("pastes", [text, formatted], this.focused);
    if (how === "text" && text) await session.send("Input.insertText", { text });
    if (how !== "whole") return;
    this._clipboard.copiedText = text;
    await this._command("paste");
  }

  /**
   * Runs an editing command. The engine does that only with a key event, which our page scripts hide from the web page.
   */
  private async _command(name: "copy" | "cut" | "paste") {
    const key = `${name[0]!.toUpperCase()}${name.slice(1)}`;
    await this._page.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key, commands: [name] });
  }

  /**
   * Sends key events without a name around written text, as the keyboards of phones do. Web pages that react to each
   * key would otherwise miss the text.
   */
  private _byKeyboard(write: () => void) {
    const { session } = this._page;
    const key = { key: "Unidentified", windowsVirtualKeyCode: 229 };
    session.post("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
    write();
    this._effect = session.send("Input.dispatchKeyEvent", { type: "keyUp", ...key });
  }

  private _key({ type, key, code, keyCode, repeat, modifiers }: Extract<InputRequest, { is: "key" }>) {
    const isShortcut = (modifiers & (control | meta)) !== 0;
    const text = key === "Enter" ? "\r" : key.length === 1 && !isShortcut ? key : undefined;
    const command = isShortcut ? shortcuts[key.toLowerCase()] : undefined;
    const move = modifiers & meta ? byCommand[key] : undefined;
    this._effect = this._page.session.send("Input.dispatchKeyEvent", {
      type: type === "up" ? "keyUp" : text === undefined ? "rawKeyDown" : "keyDown",
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      autoRepeat: repeat,
      modifiers,
      ...(type === "down" && text !== undefined ? { text } : {}),
      ...(type === "down" && command ? { commands: [command === "undo" && modifiers & shift ? "redo" : command] } : {}),
      ...(type === "down" && move ? { commands: [modifiers & shift ? `${move}AndModifySelection` : move] } : {}),
    });
  }
}
