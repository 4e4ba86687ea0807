import type { Field, FieldKind, FocusedField, Modifiers, Rect } from "../../../platform/picture_wire.ts";
import { isTextField } from "../../../utils/text_field.ts";
import type { PlaceRequest } from "./picture_line.ts";
import { textChange } from "./typed_text.ts";

type Input = HTMLTextAreaElement | HTMLInputElement;
type Send = (request: PlaceRequest) => void;
type Typed = Extract<PlaceRequest, { turn?: number }>;

/** Time after a keystroke in which the page may still report an older version of the text. */
const settleMs = 250;
/** Maximum time to wait for the page's focus after a tap on a field. */
const openingMs = 3000;

/** Keys that belong to the user's browser and are never sent to the web page. */
const ownKeys = /^(F5|F11|F12)$/;
const ownShortcuts = /^[rtwnl0-9+\-=[\]]$/i;
/**
 * Arrow keys that go back and forward in the user's browser with Alt. On a Mac, they move the caret by a word in the
 * hidden field, and the page's caret follows.
 */
const sideways = /^Arrow(Left|Right)$/;

export const modifiersOf = (event: KeyboardEvent | MouseEvent): Modifiers =>
  Number(event.altKey) + 2 * Number(event.ctrlKey) + 4 * Number(event.metaKey) + 8 * Number(event.shiftKey);

const canHaveFocus = (element: Element) =>
  !element.closest("[inert]") && element.checkVisibility({ visibilityProperty: true });

const isSamePlace = (one: Rect, other: Rect) => Math.abs(one.x - other.x) < 2 && Math.abs(one.y - other.y) < 2;

/**
 * Sends typed text to the focused field of the web page. A hidden field over the page's field opens the phone's
 * keyboard and lets input methods see the text around the caret. The hidden field follows the page's field, which may
 * reformat the text, e.g. add separators to a number.
 */
export class Typing {
  private readonly _send: Send;
  private readonly _area = document.createElement("textarea");
  private readonly _secret = document.createElement("input");
  private _input: Input = this._area;
  private _field: FocusedField | null = null;
  /** Number of the last typed input that the page's field contains, and number of the last one sent. */
  private _fieldTurn = 0;
  private _turn = 0;
  private _text = "";
  private _caret = { start: 0, end: 0 };
  private _composing = "";
  private _composed: { start: number } | null = null;
  private _typedAt = 0;
  private _later = 0;
  /**
   * Timer for a tapped field that doesn't have the page's focus yet. Typed text waits in the hidden field meanwhile. 0:
   * none.
   */
  private _opening = 0;
  private _tapped: Rect | null = null;
  /** Keys such as Enter that were pressed after the waiting text, and must follow it. */
  private _waiting: (() => void)[] = [];
  /** Whether the user pastes without formatting, by Shift. */
  private _pastesPlain = false;
  /** Whether an accent key was pressed, which combines with the next letter. */
  private _hasAccent = false;
  private readonly _down = new Set<string>();
  /**
   * The element that had the focus when the user last touched the web page, and when that was. A touch doesn't move the
   * focus.
   */
  private _left: Element | null = null;
  private _touchedAt = 0;
  /** Whether the user last used a finger, so that the keyboard is one on the screen. */
  byTouch = false;

  constructor(parent: HTMLElement, send: Send) {
    this._send = send;
    this._secret.type = "password";
    for (const input of [this._area, this._secret]) {
      input.autocomplete = "off";
      input.spellcheck = false;
      input.tabIndex = input === this._area ? 0 : -1;
      input.setAttribute("aria-label", "Page");
      // Prevents phones from zooming in on the field, as they do for smaller fonts.
      input.style.cssText =
        "position:absolute;left:0;top:0;width:1px;height:1px;margin:0;padding:0;border:0;outline:0;resize:none;" +
        "opacity:0;pointer-events:none;font-size:16px;overflow:hidden;background:none;color:transparent;caret-color:transparent";
      parent.append(input);
      input.addEventListener("keydown", (event) => this._keyDown(event as KeyboardEvent));
      input.addEventListener("keyup", (event) => this._keyUp(event as KeyboardEvent));
      input.addEventListener("compositionstart", () => {
        this._composing = "";
        this._composed = null;
      });
      input.addEventListener("compositionupdate", (event) => {
        this._composing = (event as CompositionEvent).data;
      });
      input.addEventListener("compositionend", (event) => this._composeEnd((event as CompositionEvent).data));
      input.addEventListener("input", (event) => this._typed(event as InputEvent));
      input.addEventListener("paste", (event) => {
        event.preventDefault();
        const copied = (event as ClipboardEvent).clipboardData;
        const text = copied?.getData("text/plain") ?? "";
        const html = this._pastesPlain ? "" : copied?.getData("text/html") || undefined;
        const picture = [...(copied?.files ?? [])].find(({ type }) => type.startsWith("image/"));
        if (text || html) this._send({ is: "paste", text, ...(html === undefined ? {} : { html }) });
        else if (picture) this._pastePicture(picture);
      });
      input.addEventListener("blur", () => this._releaseKeys());
    }
    document.addEventListener("selectionchange", this._caretMoved);
  }

  dispose() {
    window.clearTimeout(this._later);
    window.clearTimeout(this._opening);
    document.removeEventListener("selectionchange", this._caretMoved);
    this._area.remove();
    this._secret.remove();
  }

  /** Pastes an image without text, such as a screenshot. */
  private _pastePicture(picture: File) {
    const reader = new FileReader();
    reader.onload = () => this._send({ is: "paste", text: "", html: `<img src="${reader.result}">` });
    reader.readAsDataURL(picture);
  }

  private _type(request: Typed) {
    this._send({ ...request, turn: ++this._turn });
  }

  private get _focused() {
    return document.activeElement === this._input;
  }

  /**
   * Whether the user is typing in a field of the app. A web page must not take the focus then, as it would receive the
   * rest of a password or key. It may within three seconds after the user has touched it.
   */
  private get _isElsewhere() {
    const { activeElement: other } = document;
    if (!other || !isTextField(other) || !canHaveFocus(other)) return false;
    return other !== this._left || performance.now() - this._touchedAt > openingMs;
  }

  /** Sends keys to the web page from now on. Opens no phone keyboard unless a text field of the page has the focus. */
  takeKeys() {
    if (this._focused) return;
    if (!this._field) this._input.inputMode = "none";
    this._focus();
  }

  /**
   * Focuses the hidden field and restores the caret, which browsers put at the end of text that was set without focus.
   * The page's caret would otherwise follow it there.
   */
  private _focus() {
    this._input.focus({ preventScroll: true });
    if (this._field && !this._opening) this._adopt(this._text, this._caret.start, this._caret.end);
  }

  /** Sends a key to the web page that was pressed while no element had the focus, and takes all further keys. */
  take(event: KeyboardEvent) {
    this.takeKeys();
    this._keyDown(event);
  }

  /**
   * Opens the phone's keyboard for a tapped field. Has to run during the tap, as phones allow it only then. The page's
   * focus follows later.
   */
  openFor(field: Field, place: Rect) {
    this._dress(field, place);
    // After a second tap on the same field, the typed text keeps waiting for the page.
    const isWaiting = this._opening !== 0 && this._isTapped(place);
    if (!isWaiting && !(this._field && isSamePlace(this._field, place))) {
      this._adopt("", 0, 0);
      this._waiting = [];
      this._tapped = place;
      window.clearTimeout(this._opening);
      this._opening = window.setTimeout(() => {
        if (this._field) this._opened(this._field);
        else this._input.blur();
        this._opening = 0;
      }, openingMs);
    }
    if (this._composing) {
      // Ends the composed word. The keyboard would otherwise continue it, although the tap has moved the caret.
      this._input.blur();
      this._composing = "";
      this._typedAt = 0;
    }
    this._input.focus({ preventScroll: true });
  }

  /**
   * Discards text that was typed after a tap without effect, as it would otherwise go into the field that had the focus
   * before.
   */
  missed() {
    if (!this._opening) return;
    window.clearTimeout(this._opening);
    this._opening = 0;
    this._waiting = [];
    this._input.blur();
    this._adopt(this._field?.value ?? "", this._field?.start ?? 0, this._field?.end ?? 0);
  }

  private _isTapped(place: Rect) {
    return this._tapped !== null && isSamePlace(this._tapped, place);
  }

  /** Sends the text and keys that the user typed before the page's field had the focus. */
  private _opened(field: FocusedField) {
    window.clearTimeout(this._opening);
    this._opening = 0;
    const { value: typed, selectionStart, selectionEnd } = this._input;
    const { value, start, end } = field;
    const caret = { start: start + (selectionStart ?? typed.length), end: start + (selectionEnd ?? typed.length) };
    if (typed === "") this._adopt(value, start, end);
    else {
      this._adopt(value.slice(0, start) + typed + value.slice(end), caret.start, caret.end);
      this._typedAt = performance.now();
      this._type({ is: "insert", text: typed });
      if (caret.start !== start + typed.length) this._type({ is: "caret", ...caret });
    }
    for (const press of this._waiting.splice(0)) press();
  }

  /**
   * Sends typed text before a touch that may hit another field or a button. The button would otherwise submit the form
   * without that text.
   */
  hurry() {
    this._left = document.activeElement;
    this._touchedAt = performance.now();
    const { value } = this._input;
    // Ends the composed word in the page. The hidden field ends it later, and would insert it a second time, into the
    // next field.
    if (this._composed) this._type({ is: "insert", text: this._composing });
    this._composed = null;
    if (!this._opening || (value === "" && this._waiting.length === 0)) return;
    if (value !== "") this._type({ is: "insert", text: value });
    this._adopt("", 0, 0);
    for (const press of this._waiting.splice(0)) press();
  }

  /** Removes the focus from the page's field, as the user has gone to a field of the app. */
  leave() {
    if (this._field) this._send({ is: "blur" });
  }

  /**
   * Updates the hidden field to the field that has the focus in the web page. `turn`: number of the last typed input
   * that the field contains.
   */
  follow(field: FocusedField | null, turn = Number.POSITIVE_INFINITY) {
    const before = this._field;
    this._field = field;
    this._fieldTurn = turn;
    if (!field) {
      // The former field has lost the focus, and the tapped one will get it in a moment.
      if (this._opening) return;
      this._adopt("", 0, 0);
      if (this.byTouch && this._focused) this._input.blur();
      this._use(this._area);
      this._input.inputMode = "none";
      return;
    }
    if (this._opening) {
      // The waiting text goes only to the tapped field. The former one may still report a last change.
      if (this._isTapped(field) && !this._composing) this._opened(field);
      return;
    }
    if (before?.focus !== field.focus) {
      const had = this._focused;
      this._dress(field, field);
      this._adopt(field.value, field.start, field.end);
      const isMeant = !this._isElsewhere && (!this.byTouch || navigator.userActivation?.isActive);
      if (had || isMeant) this._focus();
      return;
    }
    window.clearTimeout(this._later);
    // Ignores reports without the newest typed text, as the page reports again when it has that.
    if (turn < this._turn) return;
    const wait = this._typedAt + settleMs - performance.now();
    const same = field.value === this._text;
    // Waits while a word is being composed or the page's text may be out of date. A word that a tap has ended doesn't
    // count, although the hidden field may still compose it.
    if ((this._composing && this._composed) || (wait > 0 && !same)) {
      this._later = window.setTimeout(
        () => this._field && this.follow(this._field, this._fieldTurn),
        Math.max(wait, 50),
      );
    } else if (!same || wait <= 0) {
      this._adopt(field.value, field.start, field.end);
    }
  }

  /**
   * Switches between the hidden fields. Uses the password field only for passwords, as the user's browser would
   * otherwise offer saved passwords anywhere.
   */
  private _use(next: Input) {
    if (next === this._input) return;
    const had = this._focused;
    this._input = next;
    if (had) next.focus({ preventScroll: true });
  }

  /** Makes the hidden field similar to the page's field, as phones choose their keyboard by it. */
  private _dress(kind: FieldKind, place: Rect) {
    const next: Input = kind.type === "password" ? this._secret : this._area;
    this._use(next);
    const modes: Record<string, string> = {
      number: "decimal",
      tel: "tel",
      email: "email",
      url: "url",
      search: "search",
    };
    next.inputMode = kind.inputMode || modes[kind.type] || "text";
    next.enterKeyHint = kind.enterHint || (kind.type === "search" ? "search" : "");
    next.autocapitalize =
      kind.autocapitalize || (kind.type === "textarea" || kind.type === "content" ? "sentences" : "off");
    // Marks the text as a draft that the user can copy if the app ends with its host.
    next.toggleAttribute("data-draft", kind.type === "textarea" || kind.type === "content");
    // Sets this explicitly, as phones otherwise decide by the type of the hidden field, which accepts any text.
    next.setAttribute("autocorrect", kind.autocorrects ? "on" : "off");
    const height = `min(${Math.max(place.height, 1)}px, 100%)`;
    Object.assign(next.style, {
      left: `${place.x}px`,
      // Keeps the hidden field inside the area that the phone's keyboard leaves. The browser would otherwise scroll the
      // picture.
      top: `clamp(0px, ${place.y}px, 100% - ${height})`,
      width: `${Math.max(place.width, 1)}px`,
      height,
    });
  }

  private _adopt(text: string, start: number, end: number) {
    this._text = text;
    this._caret = { start, end };
    // The page has another field or text now, in which nothing is being composed.
    this._composed = null;
    const input = this._input;
    if (input.value !== text) {
      // Ends the composition here, as not every browser reports its end when the text is replaced.
      this._composing = "";
      input.value = text;
    }
    if (this._focused && (input.selectionStart !== start || input.selectionEnd !== end))
      input.setSelectionRange(start, end);
  }

  private _caretMoved = () => {
    if (!this._focused || this._composing || !this._field) return;
    const input = this._input;
    const start = input.selectionStart ?? 0;
    const end = input.selectionEnd ?? 0;
    if (input.value !== this._text || (start === this._caret.start && end === this._caret.end)) return;
    this._caret = { start, end };
    this._type({ is: "caret", start, end });
  };

  private _typed(event: InputEvent) {
    if (this._opening) return;
    const input = this._input;
    const caret = input.selectionStart ?? input.value.length;
    const before = this._text;
    const change = textChange(before, input.value, caret);
    const was = this._caret;
    this._text = input.value;
    this._caret = { start: caret, end: input.selectionEnd ?? caret };
    this._typedAt = performance.now();
    // Includes an empty text, which remains when a composed word is deleted letter by letter.
    if (event.isComposing && (this._composing || this._composed)) {
      this._compose(before, was, caret);
      return;
    }
    if (!change) return;
    const { text, replace } = change;
    const expected = replace.start === was.start && replace.end === was.end;
    if (text === "" && was.start === was.end && replace.end === was.end && replace.end - replace.start === 1) {
      this._press("Backspace", "Backspace", 8);
    } else if (text === "\n" && expected) {
      this._press("Enter", "Enter", 13);
    } else {
      this._type(expected ? { is: "insert", text } : { is: "insert", text, replace });
    }
  }

  private _compose(before: string, was: { start: number; end: number }, caret: number) {
    const text = this._composing;
    const value = this._input.value;
    if (this._composed) {
      const at = Math.min(Math.max(caret - this._composed.start, 0), text.length);
      this._type({ is: "compose", text, start: at, end: at });
      return;
    }
    // Finds the start of the composed word. The caret is usually at its end, but may be inside a word that is edited
    // again.
    let start = caret - text.length;
    if (start < 0 || value.slice(start, caret) !== text) start = Math.max(value.lastIndexOf(text, caret), 0);
    this._composed = { start };
    const replace = { start, end: start + text.length - (value.length - before.length) };
    const compose = { is: "compose", text, start: caret - start, end: caret - start } as const;
    if (replace.start === was.start && replace.end === was.end) this._type(compose);
    else if (this._field?.type !== "content") this._type({ ...compose, replace });
    else {
      // Selects the word first. In an editor, the engine counts positions from the beginning, but only the text around
      // the caret is known here.
      this._type({ is: "caret", ...replace });
      this._type(compose);
    }
  }

  private _composeEnd(text: string) {
    if (this._opening) {
      this._composing = "";
      if (this._field && this._isTapped(this._field)) this._opened(this._field);
      return;
    }
    // An empty composition has already ended in the page.
    if (this._composed && (text || this._composing)) this._type({ is: "insert", text });
    this._composing = "";
    this._composed = null;
    this._text = this._input.value;
    this._typedAt = performance.now();
  }

  private get _isAtStart() {
    return !this._opening && this._input.selectionStart === 0 && this._input.selectionEnd === 0;
  }

  private _press(key: string, code: string, keyCode: number) {
    const press = { is: "key", key, code, keyCode, repeat: false, modifiers: 0 } as const;
    this._type({ ...press, type: "down" });
    this._type({ ...press, type: "up" });
  }

  private _keyDown(event: KeyboardEvent) {
    const { key } = event;
    const written = key.length === 1;
    this._pastesPlain = event.shiftKey && /^v$/i.test(key);
    const isAccented = this._hasAccent && written && !event.ctrlKey && !event.metaKey;
    if (written || key === "Dead") this._hasAccent = key === "Dead";
    // Leaves accents and composed letters to the browser, which writes both as one character.
    if (isAccented || event.isComposing || event.keyCode === 229 || /^(Dead|Process|Unidentified)$/.test(key)) return;
    // Leaves letters and deletions of a phone's keyboard to the hidden field, which reports them afterwards. At the
    // start of the field, Backspace goes to the page: there may be a line or another box before it.
    const isDeleting = (key === "Backspace" && !this._isAtStart) || key === "Delete";
    if (this.byTouch && (written || isDeleting) && !event.ctrlKey && !event.metaKey) return;
    if (ownKeys.test(key) || (event.altKey && sideways.test(key))) return;
    // Shift and Insert paste, which only the user's browser can do.
    if (event.shiftKey && key === "Insert") return;
    if (key === "F6") {
      event.preventDefault();
      this._goOut(event.shiftKey ? -1 : 1);
      return;
    }
    // Some systems report AltGr as Ctrl and Alt. The character that it writes is no shortcut.
    const isWrittenByAltGraph = written && event.getModifierState("AltGraph");
    if (!isWrittenByAltGraph && (event.ctrlKey || event.metaKey)) {
      // The text typed after the tap exists only in the hidden field, so the shortcut applies there.
      if (this._opening) return;
      if (/^v$/i.test(key) || ownShortcuts.test(key)) return;
      if (/^[cx]$/i.test(key)) {
        event.preventDefault();
        // Accepts the page's next text at once, as it results from cutting, not from typing.
        this._typedAt = 0;
        this._send({ is: "copy", cut: /^x$/i.test(key) });
        return;
      }
    }
    event.preventDefault();
    if (this._opening) {
      this._waiting.push(() => this._press(key, event.code, event.keyCode));
      return;
    }
    // Accepts the page's next text at once. A chat empties its field after Enter, and the next message must not begin
    // with the old one.
    if (key === "Enter") this._typedAt = 0;
    this._down.add(event.code);
    this._type({
      is: "key",
      type: "down",
      key,
      code: event.code,
      keyCode: event.keyCode,
      repeat: event.repeat,
      modifiers: isWrittenByAltGraph ? 0 : modifiersOf(event),
    });
  }

  /** Moves the focus to the next or previous element of the app, as the Tab key belongs to the web page. */
  private _goOut(by: 1 | -1) {
    const stops = [
      ...document.querySelectorAll<HTMLElement>("a[href], button:not(:disabled), input, textarea, [tabindex]"),
    ];
    const open = stops.filter((one) => one === this._area || (one.tabIndex >= 0 && canHaveFocus(one)));
    const next = open[open.indexOf(this._area) + by] ?? open[0];
    next?.focus();
  }

  private _keyUp(event: KeyboardEvent) {
    if (!this._down.delete(event.code)) return;
    event.preventDefault();
    const { key, code, keyCode } = event;
    this._type({ is: "key", type: "up", key, code, keyCode, repeat: false, modifiers: modifiersOf(event) });
  }

  /** Releases all pressed keys in the web page, which wouldn't notice that they are released elsewhere. */
  private _releaseKeys() {
    for (const code of this._down) {
      this._type({ is: "key", type: "up", key: "", code, keyCode: 0, repeat: false, modifiers: 0 });
    }
    this._down.clear();
  }
}
