import type { Field, FieldKind, FocusedField, Modifiers, Rect } from "../../../platform/picture_wire.ts";
import { isTextField } from "../../../utils/text_field.ts";
import type { PlaceRequest } from "./picture_line.ts";
import { textChange } from "./typed_text.ts";

type Input = HTMLTextAreaElement | HTMLInputElement;
type Send = (request: PlaceRequest) => void;
type Typed = Extract<PlaceRequest, { turn?: number }>;

/** How long after a keystroke the page's own version of the text may still be an older one. */
const settleMs = 250;
/** A tapped field that hasn't got the page's focus by then was none. */
const openingMs = 3000;

/** What belongs to the player's browser and never to the page. */
const ownKeys = /^(F5|F11|F12)$/;
const ownShortcuts = /^[rtwnl0-9+\-=[\]]$/i;
/** With Alt they lead back and forward. On a Mac they go on by a word, which our field does: its caret is the page's. */
const sideways = /^Arrow(Left|Right)$/;

export const modifiersOf = (event: KeyboardEvent | MouseEvent): Modifiers =>
  Number(event.altKey) + 2 * Number(event.ctrlKey) + 4 * Number(event.metaKey) + 8 * Number(event.shiftKey);

const canHaveFocus = (element: Element) =>
  !element.closest("[inert]") && element.checkVisibility({ visibilityProperty: true });

const isSamePlace = (one: Rect, other: Rect) => Math.abs(one.x - other.x) < 2 && Math.abs(one.y - other.y) < 2;

/**
 * Takes what the player types, for the field that has the focus in the page. An unseen field of ours lies over it: it
 * opens the phone's keyboard and lets its input method see the text around the caret. It follows the page's field, which
 * may write its own version of what was typed, such as a number with separators.
 */
export class Typing {
  private readonly _send: Send;
  private readonly _area = document.createElement("textarea");
  private readonly _secret = document.createElement("input");
  private _input: Input = this._area;
  private _field: FocusedField | null = null;
  /** What the page's field holds of what was typed, and what was typed. */
  private _fieldTurn = 0;
  private _turn = 0;
  private _text = "";
  private _caret = { start: 0, end: 0 };
  private _composing = "";
  private _composed: { start: number } | null = null;
  private _typedAt = 0;
  private _later = 0;
  /** A field was tapped and the page hasn't given it the focus yet: what is typed meanwhile waits here. */
  private _opening = 0;
  private _tapped: Rect | null = null;
  /** Keys that came after it, such as Enter, and would overtake it. */
  private _waiting: (() => void)[] = [];
  /** By its key the player asks for the text without its formats. */
  private _pastesPlain = false;
  /** An accent was pressed, and waits for its letter. */
  private _hasAccent = false;
  private readonly _down = new Set<string>();
  /** What had the focus when the player last touched the page, and when that was: a finger leaves it there. */
  private _left: Element | null = null;
  private _touchedAt = 0;
  /** Whether the player last used a finger: then the keyboard is one on the screen. */
  byTouch = false;

  constructor(parent: HTMLElement, send: Send) {
    this._send = send;
    this._secret.type = "password";
    for (const input of [this._area, this._secret]) {
      input.autocomplete = "off";
      input.spellcheck = false;
      input.tabIndex = input === this._area ? 0 : -1;
      input.setAttribute("aria-label", "Page");
      // 16 px keeps phones from zooming in on it.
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

  /** As a screenshot comes, without any text. */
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
   * The player types in a field of the app: a page that took the focus from there would get the rest of their password
   * or key. It may only right after they have touched it.
   */
  private get _isElsewhere() {
    const { activeElement: other } = document;
    if (!other || !isTextField(other) || !canHaveFocus(other)) return false;
    return other !== this._left || performance.now() - this._touchedAt > openingMs;
  }

  /** Keys go to the page from now on; without a field of the page no phone keyboard opens. */
  takeKeys() {
    if (this._focused) return;
    if (!this._field) this._input.inputMode = "none";
    this._focus();
  }

  /** What came while our field hadn't the focus has its caret at the end, and the page's would follow it there. */
  private _focus() {
    this._input.focus({ preventScroll: true });
    if (this._field && !this._opening) this._adopt(this._text, this._caret.start, this._caret.end);
  }

  /** A key that was pressed while nobody had the focus, and those after it. */
  take(event: KeyboardEvent) {
    this.takeKeys();
    this._keyDown(event);
  }

  /** Within a tap: the only moment at which phones open their keyboard. The page's focus follows. */
  openFor(field: Field, place: Rect) {
    this._dress(field, place);
    // Tapped once more, it still waits for the page, and so does what was typed since.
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
      // Else it would go on with that word, wherever in it the tap has put the caret.
      this._input.blur();
      this._composing = "";
      this._typedAt = 0;
    }
    this._input.focus({ preventScroll: true });
  }

  /** The tap didn't count: what was typed since must not go to the field before. */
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

  /** The page's field is there: it gets what the player was too fast with. */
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

  /** The finger comes down elsewhere: what was typed until then goes first, or a button would send the form without it. */
  hurry() {
    this._left = document.activeElement;
    this._touchedAt = performance.now();
    const { value } = this._input;
    // A tap ends the word that the keyboard still changes. Ours ends later, and would bring it again, to the next field.
    if (this._composed) this._type({ is: "insert", text: this._composing });
    this._composed = null;
    if (!this._opening || (value === "" && this._waiting.length === 0)) return;
    if (value !== "") this._type({ is: "insert", text: value });
    this._adopt("", 0, 0);
    for (const press of this._waiting.splice(0)) press();
  }

  /** The player went to a field of the app. */
  leave() {
    if (this._field) this._send({ is: "blur" });
  }

  /** What has the focus in the page now. */
  follow(field: FocusedField | null, turn = Number.POSITIVE_INFINITY) {
    const before = this._field;
    this._field = field;
    this._fieldTurn = turn;
    if (!field) {
      // The one before lost it, and the tapped one gets it in a moment.
      if (this._opening) return;
      this._adopt("", 0, 0);
      if (this.byTouch && this._focused) this._input.blur();
      this._use(this._area);
      this._input.inputMode = "none";
      return;
    }
    if (this._opening) {
      // What was typed since isn't for the field before, which may only now tell its last.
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
    // The page hasn't got all that was typed; it tells again when it has.
    if (turn < this._turn) return;
    const wait = this._typedAt + settleMs - performance.now();
    const same = field.value === this._text;
    // A word that a tap has finished keeps nothing back, though our field may still take it for unfinished.
    if ((this._composing && this._composed) || (wait > 0 && !same)) {
      this._later = window.setTimeout(
        () => this._field && this.follow(this._field, this._fieldTurn),
        Math.max(wait, 50),
      );
    } else if (!same || wait <= 0) {
      this._adopt(field.value, field.start, field.end);
    }
  }

  /** Only for a password ours is one, too: the player's browser would offer theirs anywhere else. */
  private _use(next: Input) {
    if (next === this._input) return;
    const had = this._focused;
    this._input = next;
    if (had) next.focus({ preventScroll: true });
  }

  /** Makes our field like the page's: phones choose their keyboard by it. */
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
    // Should the page end with its host, the player can still take it from here.
    next.toggleAttribute("data-draft", kind.type === "textarea" || kind.type === "content");
    // Phones would only know by our field's own type, and ours takes any text.
    next.setAttribute("autocorrect", kind.autocorrects ? "on" : "off");
    const height = `min(${Math.max(place.height, 1)}px, 100%)`;
    Object.assign(next.style, {
      left: `${place.x}px`,
      // The screen's keyboard leaves less room, and the browser would push the picture up to where this was.
      top: `clamp(0px, ${place.y}px, 100% - ${height})`,
      width: `${Math.max(place.width, 1)}px`,
      height,
    });
  }

  private _adopt(text: string, start: number, end: number) {
    this._text = text;
    this._caret = { start, end };
    // The page has another field or text now, where nothing is composed yet.
    this._composed = null;
    const input = this._input;
    if (input.value !== text) {
      // Not every browser tells that this ends what is composed in ours.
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
    // A word that is deleted before it is done goes letter by letter, and the last one leaves it empty.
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
    // The caret is mostly at the end of what is composed; a word taken up again may go on behind it.
    let start = caret - text.length;
    if (start < 0 || value.slice(start, caret) !== text) start = Math.max(value.lastIndexOf(text, caret), 0);
    this._composed = { start };
    const replace = { start, end: start + text.length - (value.length - before.length) };
    const compose = { is: "compose", text, start: caret - start, end: caret - start } as const;
    if (replace.start === was.start && replace.end === was.end) this._type(compose);
    else if (this._field?.type !== "content") this._type({ ...compose, replace });
    else {
      // The engine would count from the editor's beginning, and we know only the piece of text around the caret.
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
    // One that was deleted has ended in the page as well.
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
    // Some browsers name only the letter here, and write both as one.
    if (isAccented || event.isComposing || event.keyCode === 229 || /^(Dead|Process|Unidentified)$/.test(key)) return;
    // Keyboards on the screen write into our field and tell of it afterwards. Where it begins there is nothing to delete
    // in it, but in the page there may be a line or a box before it.
    const isDeleting = (key === "Backspace" && !this._isAtStart) || key === "Delete";
    if (this.byTouch && (written || isDeleting) && !event.ctrlKey && !event.metaKey) return;
    if (ownKeys.test(key) || (event.altKey && sideways.test(key))) return;
    // It pastes, and only the player's browser has what they copied.
    if (event.shiftKey && key === "Insert") return;
    if (key === "F6") {
      event.preventDefault();
      this._goOut(event.shiftKey ? -1 : 1);
      return;
    }
    // Some systems call it Ctrl and Alt: what it writes is no shortcut.
    const isWrittenByAltGraph = written && event.getModifierState("AltGraph");
    if (!isWrittenByAltGraph && (event.ctrlKey || event.metaKey)) {
      // What was typed since the tap is still only in our field.
      if (this._opening) return;
      if (/^v$/i.test(key) || ownShortcuts.test(key)) return;
      if (/^[cx]$/i.test(key)) {
        event.preventDefault();
        // What the page tells next is no echo of what was typed.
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
    // A chat is empty after it: the next message must not begin behind the last one.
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

  /** The page has the Tab key to itself, so another one leads on to what stands behind it, or back. */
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

  /** A key that is let go elsewhere would stay down in the page. */
  private _releaseKeys() {
    for (const code of this._down) {
      this._type({ is: "key", type: "up", key: "", code, keyCode: 0, repeat: false, modifiers: 0 });
    }
    this._down.clear();
  }
}
