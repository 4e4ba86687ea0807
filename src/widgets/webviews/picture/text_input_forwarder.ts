import type {
  FocusedTextField,
  ModifierKeys,
  Rect,
  TextFieldKeyboardAttributes,
  VisibleTextField,
} from "../../../platform/live_view_protocol.ts";
import { getShortcutKey } from "../../../utils/shortcut_keys.ts";
import { isTextField } from "../../../utils/text_field.ts";
import type { RequestWithoutLiveViewNumber } from "./picture_connection.ts";
import { findTextChange, type TextChange } from "./typed_text.ts";

type HiddenInput = HTMLTextAreaElement | HTMLInputElement;
type SendRequest = (request: RequestWithoutLiveViewNumber) => void;
type TypedInputRequest = Extract<RequestWithoutLiveViewNumber, { typedInputNumber?: number }>;

/** Maximum time after a keystroke until the page reports a text that includes it. */
const maxPageTextLagMs = 250;
/** Matches an amount such as "25k", which the page may reformat while the user types, and an empty text. */
const amountPattern = /^[\d,. $]*[kmb]?$/i;
/** Distance by which a caret reaches the start or end of any text. */
const maxCaretDistance = 1e9;
/** Maximum time to wait for the page's focus after a tap on a field. */
const maxFocusWaitMs = 3000;

/** Keys that belong to the user's browser and are never sent to the web page. */
const browserKeyPattern = /^(F5|F11|F12)$/;
const browserShortcutKeyPattern = /^([rtwnl0-9+\-=[\]]|Tab|Page(Up|Down))$/;
/**
 * Matches the arrow keys that, together with Alt, go back and forward in the user's browser. On a Mac, they move the
 * caret by a word in the hidden field, and the page's caret follows.
 */
const horizontalArrowPattern = /^Arrow(Left|Right)$/;

export const getModifierBits = (event: KeyboardEvent | MouseEvent): ModifierKeys =>
  Number(event.altKey) + 2 * Number(event.ctrlKey) + 4 * Number(event.metaKey) + 8 * Number(event.shiftKey);

export const isVisibleAndNotInert = (element: Element) =>
  !element.closest("[inert]") && element.checkVisibility({ visibilityProperty: true });

const isSameRectPosition = (one: Rect, other: Rect) => Math.abs(one.x - other.x) < 2 && Math.abs(one.y - other.y) < 2;

/**
 * Sends typed text to the focused field of the web page. A hidden field over the page's field opens the phone's
 * keyboard and lets input methods see the text around the caret. The hidden field follows the page's field, which may
 * reformat the text, e.g. add separators to a number.
 */
export class TextInputForwarder {
  private readonly _sendRequest: SendRequest;
  private readonly _textArea = document.createElement("textarea");
  private readonly _passwordInput = document.createElement("input");
  private _activeHiddenInput: HiddenInput = this._textArea;
  private _pageField: FocusedTextField | null = null;
  /** Number of the last typed input that the page's field already contains, and number of the last one sent. */
  private _lastSyncedTypedInputNumber = 0;
  private _lastSentTypedInputNumber = 0;
  private _lastHiddenFieldText = "";
  private _lastHiddenFieldCaret = { start: 0, end: 0 };
  /**
   * Text of the page's field that the hidden field lacks. Empty unless the user typed before the page's field had the
   * focus.
   */
  private _missingText = { before: "", after: "" };
  /** The word that an input method is composing; empty if there is none. */
  private _composedText = "";
  /**
   * Where the composed word starts in the hidden field. Null: the page has no composition. Only editors get one. Other
   * fields get each change of the word as typed text: their page may reformat it, e.g. "5k" to "5,000", which would end
   * a composition unnoticed, and the page would get the word again.
   */
  private _sentCompositionStart: number | null = null;
  /** Time of the last keystroke. 0 accepts the page's next text at once. */
  private _lastTypedAt = 0;
  private _delayedSyncTimer = 0;
  /**
   * Timer for a tapped field that doesn't have the page's focus yet. Typed text waits in the hidden field meanwhile. 0:
   * none.
   */
  private _pageFocusWaitTimer = 0;
  private _tappedFieldRect: Rect | null = null;
  /** Keys such as Enter that were pressed after the waiting text, and must follow it. */
  private _waitingKeyPressSenders: (() => void)[] = [];
  /** Whether the user pastes without formatting, by holding Shift with the shortcut. */
  private _isPlainPaste = false;
  /** Whether an accent key was pressed, which combines with the next letter. */
  private _isAccentPending = false;
  private readonly _pressedKeys = new Set<string>();
  /**
   * The element that had the focus when the user last touched the web page, and when that was. A touch doesn't move the
   * focus.
   */
  private _elementFocusedAtLastPageTouch: Element | null = null;
  private _lastPageTouchAt = 0;
  /** Whether the user last used a finger, not a mouse. The device then probably has an on-screen keyboard. */
  isUsingTouch = window.matchMedia("(pointer: coarse)").matches;

  constructor(parent: HTMLElement, sendRequest: SendRequest) {
    this._sendRequest = sendRequest;
    this._passwordInput.type = "password";
    for (const input of [this._textArea, this._passwordInput]) {
      input.autocomplete = "off";
      input.spellcheck = false;
      input.tabIndex = input === this._textArea ? 0 : -1;
      input.setAttribute("aria-label", "Page");
      // Prevents phones from zooming in on the field, as they do for smaller fonts.
      input.style.cssText =
        "position:absolute;left:0;top:0;width:1px;height:1px;margin:0;padding:0;border:0;outline:0;resize:none;" +
        "opacity:0;pointer-events:none;font-size:16px;overflow:hidden;background:none;color:transparent;caret-color:transparent";
      parent.append(input);
      input.addEventListener("keydown", (event) => this._onKeyDown(event as KeyboardEvent));
      input.addEventListener("keyup", (event) => this._onKeyUp(event as KeyboardEvent));
      input.addEventListener("compositionstart", () => {
        this._composedText = "";
        this._sentCompositionStart = null;
      });
      input.addEventListener("compositionupdate", (event) => {
        this._composedText = (event as CompositionEvent).data;
      });
      input.addEventListener("compositionend", (event) => this._onCompositionEnd((event as CompositionEvent).data));
      input.addEventListener("input", (event) => {
        // Ignores the composed word that Firefox reports again when the focus moves on to the other hidden field.
        if (input === this._activeHiddenInput) this._onInput(event as InputEvent);
      });
      input.addEventListener("paste", (event) => {
        event.preventDefault();
        const clipboardData = (event as ClipboardEvent).clipboardData;
        const text = clipboardData?.getData("text/plain") ?? "";
        const pastedHtml = this._isPlainPaste ? "" : clipboardData?.getData("text/html") || undefined;
        const pastedImage = [...(clipboardData?.files ?? [])].find(({ type }) => type.startsWith("image/"));
        if (text || pastedHtml)
          this._sendRequest({ is: "paste", text, ...(pastedHtml === undefined ? {} : { html: pastedHtml }) });
        else if (pastedImage) this._pasteImage(pastedImage);
      });
      input.addEventListener("blur", () => this._releaseKeys());
    }
    document.addEventListener("selectionchange", this._onCaretMove);
  }

  dispose() {
    window.clearTimeout(this._delayedSyncTimer);
    window.clearTimeout(this._pageFocusWaitTimer);
    document.removeEventListener("selectionchange", this._onCaretMove);
    this._textArea.remove();
    this._passwordInput.remove();
  }

  /** Pastes an image without text, such as a screenshot. */
  private _pasteImage(picture: File) {
    const fileReader = new FileReader();
    fileReader.onload = () => this._sendRequest({ is: "paste", text: "", html: `<img src="${fileReader.result}">` });
    fileReader.readAsDataURL(picture);
  }

  private _sendTypedInput(request: TypedInputRequest) {
    this._sendRequest({ ...request, typedInputNumber: ++this._lastSentTypedInputNumber });
  }

  private get _hasFocus() {
    return document.activeElement === this._activeHiddenInput;
  }

  /**
   * Whether the user is typing in a field of the app. A web page must not take the focus then, as it would receive the
   * rest of a password or key. Only within three seconds after the user has touched the page, it may take the focus.
   */
  private get _isTypingInApp() {
    const { activeElement } = document;
    if (!activeElement || !isTextField(activeElement) || !isVisibleAndNotInert(activeElement)) return false;
    return (
      activeElement !== this._elementFocusedAtLastPageTouch ||
      performance.now() - this._lastPageTouchAt > maxFocusWaitMs
    );
  }

  /** Sends keys to this web page if the former tab's page had them until it was hidden just now. */
  captureKeysOfHiddenWebPage() {
    const { activeElement } = document;
    if (!this.isUsingTouch && activeElement?.closest(".k-picture") && !isVisibleAndNotInert(activeElement))
      this.captureKeys();
  }

  /** Sends keys to the web page from now on. Opens no phone keyboard unless a text field of the page has the focus. */
  captureKeys() {
    if (this._hasFocus) return;
    if (!this._pageField) this._activeHiddenInput.inputMode = "none";
    this._focusHiddenField();
  }

  /**
   * Focuses the hidden field and restores the caret, which browsers put at the end of text that was set without focus.
   * The page's caret would otherwise follow it there.
   */
  private _focusHiddenField() {
    this._activeHiddenInput.focus({ preventScroll: true });
    if (this._pageField && !this._pageFocusWaitTimer)
      this._setHiddenFieldTextAndCaret(
        this._lastHiddenFieldText,
        this._lastHiddenFieldCaret.start,
        this._lastHiddenFieldCaret.end,
      );
  }

  /** Sends a key to the web page that was pressed while no element had the focus, and takes all further keys. */
  sendKeyDownAndCaptureKeys(event: KeyboardEvent) {
    this.captureKeys();
    this._onKeyDown(event);
  }

  /**
   * Opens the phone's keyboard for a tapped field. Has to run during the tap, as phones allow it only then. The page's
   * focus follows later.
   */
  openKeyboardFor(field: VisibleTextField, rect: Rect) {
    this._copyKeyboardAttributesAndPosition(field, rect);
    // Keeps the typed text waiting for the page after a second tap on the same field.
    const isTextWaiting = this._pageFocusWaitTimer !== 0 && this._isTappedField(rect);
    if (!isTextWaiting && !(this._pageField && isSameRectPosition(this._pageField, rect))) {
      this._setHiddenFieldTextAndCaret("", 0, 0);
      this._waitingKeyPressSenders = [];
      this._tappedFieldRect = rect;
      window.clearTimeout(this._pageFocusWaitTimer);
      this._pageFocusWaitTimer = window.setTimeout(() => {
        if (this._pageField) this._sendWaitingTextAndKeys(this._pageField);
        else this._activeHiddenInput.blur();
        this._pageFocusWaitTimer = 0;
      }, maxFocusWaitMs);
    }
    if (this._composedText) {
      // Ends the composed word. The keyboard would otherwise continue it, although the tap has moved the caret. Forgets
      // the word first, because Firefox reports it again during `blur`, and the page would get it a second time.
      this._composedText = "";
      this._activeHiddenInput.blur();
      this._lastTypedAt = 0;
    }
    this._activeHiddenInput.focus({ preventScroll: true });
  }

  /**
   * Discards text that was typed after a tap without effect, as it would otherwise go into the field that had the focus
   * before.
   */
  discardWaitingTextAndKeys() {
    if (!this._pageFocusWaitTimer) return;
    window.clearTimeout(this._pageFocusWaitTimer);
    this._waitingKeyPressSenders = [];
    // Holds back the composed word, which Firefox reports again during `blur`.
    this._activeHiddenInput.blur();
    this._pageFocusWaitTimer = 0;
    this._setHiddenFieldTextAndCaret(
      this._pageField?.value ?? "",
      this._pageField?.start ?? 0,
      this._pageField?.end ?? 0,
    );
  }

  private _isTappedField(rect: Rect) {
    return this._tappedFieldRect !== null && isSameRectPosition(this._tappedFieldRect, rect);
  }

  /** Sends the text and keys that the user typed before the page's field had the focus. */
  private _sendWaitingTextAndKeys(field: FocusedTextField) {
    window.clearTimeout(this._pageFocusWaitTimer);
    this._pageFocusWaitTimer = 0;
    const { value: typedText, selectionStart, selectionEnd } = this._activeHiddenInput;
    if (typedText === "") this._setHiddenFieldTextAndCaret(field.value, field.start, field.end);
    else {
      this._lastHiddenFieldText = typedText;
      this._lastHiddenFieldCaret = { start: typedText.length, end: typedText.length };
      this._missingText = { before: field.value.slice(0, field.start), after: field.value.slice(field.end) };
      this._lastTypedAt = performance.now();
      this._sendTypedInput({ is: "insert", text: typedText });
      this._selectInPage(selectionStart ?? typedText.length, selectionEnd ?? typedText.length);
    }
    for (const press of this._waitingKeyPressSenders.splice(0)) press();
  }

  /**
   * Sends typed text before a touch that may hit another field or a button. The button would otherwise submit the form
   * without that text. Call this only for a touch or click on the web page, as the page may take the focus afterwards.
   */
  flushTextAndAllowPageFocus() {
    this._elementFocusedAtLastPageTouch = document.activeElement;
    this._lastPageTouchAt = performance.now();
    const { value } = this._activeHiddenInput;
    // Ends the composed word in the page. The hidden field ends it later, and would insert it a second time, into the
    // next field.
    if (this._sentCompositionStart !== null) this._sendTypedInput({ is: "insert", text: this._composedText });
    this._sentCompositionStart = null;
    // Accepts the page's next text at once, as the touched button may change it, e.g. send a chat message.
    this._lastTypedAt = 0;
    if (!this._pageFocusWaitTimer || (value === "" && this._waitingKeyPressSenders.length === 0)) return;
    if (value !== "") this._sendTypedInput({ is: "insert", text: value });
    this._setHiddenFieldTextAndCaret("", 0, 0);
    for (const press of this._waitingKeyPressSenders.splice(0)) press();
  }

  /**
   * Removes the focus from the page's field when the user leaves the page, as a phone would otherwise open its keyboard
   * when they return. With a real keyboard, they continue typing in that field.
   */
  blurPageFieldAfterTouch() {
    if (this._pageField && this.isUsingTouch) this._sendRequest({ is: "blur" });
  }

  /**
   * Updates the hidden field to the field that has the focus in the web page. `typedInputNumber`: number of the last
   * typed input that the field contains.
   */
  syncWithPageField(field: FocusedTextField | null, typedInputNumber = Number.POSITIVE_INFINITY) {
    const previousField = this._pageField;
    this._pageField = field;
    this._lastSyncedTypedInputNumber = typedInputNumber;
    if (!field) {
      // Keeps the hidden field while a tapped field is about to get the page's focus.
      if (this._pageFocusWaitTimer) return;
      this._setHiddenFieldTextAndCaret("", 0, 0);
      if (this.isUsingTouch && this._hasFocus) this._activeHiddenInput.blur();
      this._switchToHiddenInput(this._textArea);
      this._activeHiddenInput.inputMode = "none";
      return;
    }
    if (this._pageFocusWaitTimer) {
      // Sends the waiting text only to the tapped field. The former field may still report a last change.
      if (this._isTappedField(field)) this._sendWaitingTextAndKeys(field);
      return;
    }
    if (previousField?.focus !== field.focus) {
      const hadFocus = this._hasFocus;
      this._copyKeyboardAttributesAndPosition(field, field);
      this._setHiddenFieldTextAndCaret(field.value, field.start, field.end);
      const shouldFocus = !this._isTypingInApp && (!this.isUsingTouch || navigator.userActivation?.isActive);
      if (hadFocus || shouldFocus) this._focusHiddenField();
      return;
    }
    // The page may have scrolled.
    this._moveHiddenFieldTo(field);
    window.clearTimeout(this._delayedSyncTimer);
    // Ignores reports without the newest typed text, as the page reports again when it has that.
    if (typedInputNumber < this._lastSentTypedInputNumber) return;
    // Waits until a composed word is complete. An input method that doesn't notice at once that its word is gone would
    // write it a second time.
    if (this._composedText && this._lastTypedAt > 0) return;
    const staleTextWaitMs = this._lastTypedAt + maxPageTextLagMs - performance.now();
    if (staleTextWaitMs <= 0) this._setHiddenFieldTextAndCaret(field.value, field.start, field.end);
    else if (field.value !== this._lastHiddenFieldText) this._scheduleSync(staleTextWaitMs);
  }

  private _scheduleSync(delayMs: number) {
    window.clearTimeout(this._delayedSyncTimer);
    this._delayedSyncTimer = window.setTimeout(
      () => this._pageField && this.syncWithPageField(this._pageField, this._lastSyncedTypedInputNumber),
      delayMs,
    );
  }

  /**
   * Switches between the hidden fields. Uses the password field only for passwords, as the user's browser would
   * otherwise offer saved passwords anywhere.
   */
  private _switchToHiddenInput(next: HiddenInput) {
    if (next === this._activeHiddenInput) return;
    const hadFocus = this._hasFocus;
    this._activeHiddenInput = next;
    if (hadFocus) next.focus({ preventScroll: true });
  }

  /** Makes the hidden field similar to the page's field, as phones choose their keyboard by it. */
  private _copyKeyboardAttributesAndPosition(attributes: TextFieldKeyboardAttributes, rect: Rect) {
    const nextInput: HiddenInput = attributes.type === "password" ? this._passwordInput : this._textArea;
    this._switchToHiddenInput(nextInput);
    const inputModes: Record<string, string> = {
      number: "decimal",
      tel: "tel",
      email: "email",
      url: "url",
      search: "search",
    };
    nextInput.inputMode = attributes.inputMode || inputModes[attributes.type] || "text";
    nextInput.enterKeyHint = attributes.enterHint || (attributes.type === "search" ? "search" : "");
    nextInput.autocapitalize =
      attributes.autocapitalize ||
      (attributes.type === "textarea" || attributes.type === "content" ? "sentences" : "off");
    // Marks longer texts. If the host ends while the user writes one, the app offers to copy it.
    nextInput.toggleAttribute("data-draft", attributes.type === "textarea" || attributes.type === "content");
    // Sets this explicitly, as phones otherwise decide by the type of the hidden field, which accepts any text.
    nextInput.setAttribute("autocorrect", attributes.autocorrects ? "on" : "off");
    this._moveHiddenFieldTo(rect);
  }
  private _moveHiddenFieldTo(rect: Rect) {
    const height = `min(${Math.max(rect.height, 1)}px, 100%)`;
    Object.assign(this._activeHiddenInput.style, {
      left: `${rect.x}px`,
      // Keeps the hidden field inside the area that the phone's keyboard leaves. The browser would otherwise scroll the
      // picture.
      top: `clamp(0px, ${rect.y}px, 100% - ${height})`,
      width: `${Math.max(rect.width, 1)}px`,
      height,
    });
  }

  private _setHiddenFieldTextAndCaret(text: string, start: number, end: number) {
    this._lastHiddenFieldText = text;
    this._lastHiddenFieldCaret = { start, end };
    this._missingText = { before: "", after: "" };
    // Ends the composition, as the page has another field or text now.
    this._sentCompositionStart = null;
    const input = this._activeHiddenInput;
    if (input.value !== text) {
      // Ends the composition here, as not every browser reports its end when the text is replaced.
      this._composedText = "";
      input.value = text;
    }
    if (this._hasFocus && (input.selectionStart !== start || input.selectionEnd !== end))
      input.setSelectionRange(start, end);
  }

  private _onCaretMove = () => {
    if (!this._hasFocus || this._sentCompositionStart !== null || !this._pageField) return;
    const input = this._activeHiddenInput;
    if (input.value === this._lastHiddenFieldText)
      this._selectInPage(input.selectionStart ?? 0, input.selectionEnd ?? 0);
  };

  /** Moves the page's caret or selection to this range of the hidden field, unless it is there already. */
  private _selectInPage(start: number, end: number) {
    const startDelta = start - this._lastHiddenFieldCaret.start;
    const endDelta = end - this._lastHiddenFieldCaret.end;
    this._lastHiddenFieldCaret = { start, end };
    if (startDelta || endDelta) this._sendTypedInput({ is: "caret", startDelta, endDelta });
  }

  private _onInput(event: InputEvent) {
    if (this._pageFocusWaitTimer) return;
    const input = this._activeHiddenInput;
    const caret = input.selectionStart ?? input.value.length;
    const previousText = this._lastHiddenFieldText;
    const textChange = findTextChange(previousText, input.value, caret);
    this._lastHiddenFieldText = input.value;
    this._lastTypedAt = performance.now();
    // Includes an empty text, which remains when a composed word is deleted letter by letter.
    const isComposing = event.isComposing && (this._composedText !== "" || this._sentCompositionStart !== null);
    if (isComposing && this._pageField?.type === "content") this._sendComposition(previousText, caret);
    else if (textChange) this._sendTextChange(textChange);
    else return;
    this._lastHiddenFieldCaret = { start: caret, end: input.selectionEnd ?? caret };
  }

  private _sendTextChange({ text, replacedRange }: TextChange) {
    const { start, end } = this._lastHiddenFieldCaret;
    const isAtCaret = replacedRange.start === start && replacedRange.end === end;
    if (text === "" && start === end && replacedRange.end === end && replacedRange.end - replacedRange.start === 1) {
      this._sendKeyPress("Backspace", "Backspace", 8);
    } else if (text === "\n" && isAtCaret) {
      this._sendKeyPress("Enter", "Enter", 13);
    } else if (
      replacedRange.start < replacedRange.end &&
      // Checks both texts, as the hidden field may still hold a chat message that the page has just sent.
      [this._pageField?.value ?? "", this._activeHiddenInput.value].every((one) => amountPattern.test(one))
    ) {
      this._replaceAmountInPage();
    } else {
      this._selectInPage(replacedRange.start, replacedRange.end);
      this._sendTypedInput({ is: "insert", text });
    }
  }

  /**
   * Replaces the whole amount in the page's field. If the page has written out an amount, e.g. "5k" as "5,000", the same
   * part of it lies elsewhere than in the hidden field.
   */
  private _replaceAmountInPage() {
    const { value, selectionStart, selectionEnd } = this._activeHiddenInput;
    const { before, after } = this._missingText;
    this._sendTypedInput({ is: "caret", startDelta: -maxCaretDistance, endDelta: maxCaretDistance });
    this._sendTypedInput({ is: "insert", text: before + value + after });
    const endOfInsertedText = value.length + after.length;
    this._lastHiddenFieldCaret = { start: endOfInsertedText, end: endOfInsertedText };
    this._selectInPage(selectionStart ?? value.length, selectionEnd ?? value.length);
  }

  private _sendComposition(previousText: string, caret: number) {
    const text = this._composedText;
    const { value } = this._activeHiddenInput;
    if (this._sentCompositionStart === null) {
      // Finds the start of the composed word. The caret is usually at its end, but may be inside a word that is edited
      // again.
      let start = caret - text.length;
      if (start < 0 || value.slice(start, caret) !== text) start = Math.max(value.lastIndexOf(text, caret), 0);
      this._sentCompositionStart = start;
      this._selectInPage(start, start + text.length - (value.length - previousText.length));
    }
    const caretInText = Math.min(Math.max(caret - this._sentCompositionStart, 0), text.length);
    this._sendTypedInput({ is: "compose", text, start: caretInText, end: caretInText });
  }

  private _onCompositionEnd(text: string) {
    // Skips an empty composition, which has already ended in the page.
    if (this._sentCompositionStart !== null && (text || this._composedText))
      this._sendTypedInput({ is: "insert", text });
    this._composedText = "";
    this._sentCompositionStart = null;
    this._lastHiddenFieldText = this._activeHiddenInput.value;
    this._lastTypedAt = performance.now();
    this._scheduleSync(maxPageTextLagMs);
  }

  private get _isCaretAtStart() {
    return (
      !this._pageFocusWaitTimer &&
      this._activeHiddenInput.selectionStart === 0 &&
      this._activeHiddenInput.selectionEnd === 0
    );
  }

  private _sendKeyPress(key: string, code: string, keyCode: number) {
    const keyPress = { is: "key", key, code, keyCode, repeat: false, modifiers: 0 } as const;
    this._sendTypedInput({ ...keyPress, type: "down" });
    this._sendTypedInput({ ...keyPress, type: "up" });
  }

  private _onKeyDown(event: KeyboardEvent) {
    const { key } = event;
    const shortcutKey = getShortcutKey(event);
    const isCharacterKey = key.length === 1;
    this._isPlainPaste = event.shiftKey && shortcutKey === "v";
    const isAccentedLetter = this._isAccentPending && isCharacterKey && !event.ctrlKey && !event.metaKey;
    if (isCharacterKey || key === "Dead") this._isAccentPending = key === "Dead";
    // Leaves accents and composed letters to the browser, which writes both as one character.
    if (isAccentedLetter || event.isComposing || event.keyCode === 229 || /^(Dead|Process|Unidentified)$/.test(key))
      return;
    // Leaves letters and deletions of a phone's keyboard to the hidden field, which reports them afterwards. At the
    // start of the field, Backspace goes to the page: there may be a line or another box before it.
    const isDeletionKey = (key === "Backspace" && !this._isCaretAtStart) || key === "Delete";
    if (this.isUsingTouch && (isCharacterKey || isDeletionKey) && !event.ctrlKey && !event.metaKey) return;
    if (browserKeyPattern.test(key) || (event.altKey && horizontalArrowPattern.test(key))) return;
    // Leaves Shift+Insert to the user's browser, as only the browser can paste.
    if (event.shiftKey && key === "Insert") return;
    if (key === "F6") {
      event.preventDefault();
      this._moveAppFocusOnF6(event.shiftKey ? -1 : 1);
      return;
    }
    // Treats characters written with AltGr as text, not as shortcuts. Some systems report AltGr as Ctrl and Alt.
    const isWrittenByAltGraph = isCharacterKey && event.getModifierState("AltGraph");
    if (!isWrittenByAltGraph && (event.ctrlKey || event.metaKey)) {
      // Leaves the shortcut to the hidden field, as only that field has the text typed after the tap.
      if (this._pageFocusWaitTimer) return;
      if (shortcutKey === "v" || browserShortcutKeyPattern.test(shortcutKey)) return;
      if (shortcutKey === "c" || shortcutKey === "x") {
        event.preventDefault();
        // Accepts the page's next text at once, as it results from cutting, not from typing.
        this._lastTypedAt = 0;
        this._sendRequest({ is: "copy", cut: shortcutKey === "x" });
        return;
      }
    }
    event.preventDefault();
    if (this._pageFocusWaitTimer) {
      this._waitingKeyPressSenders.push(() => this._sendKeyPress(key, event.code, event.keyCode));
      return;
    }
    // Ignores Enter while the user still holds it from a dialog of the app, which has closed on the key press.
    if (key === "Enter" && event.repeat && !this._pressedKeys.has(event.code)) return;
    // Accepts the page's next text at once. A chat empties its field after Enter, and the next message must not begin
    // with the old one.
    if (key === "Enter") this._lastTypedAt = 0;
    this._pressedKeys.add(event.code);
    this._sendTypedInput({
      is: "key",
      type: "down",
      key,
      code: event.code,
      keyCode: event.keyCode,
      repeat: event.repeat,
      modifiers: isWrittenByAltGraph ? 0 : getModifierBits(event),
    });
  }

  /** Moves the focus to the next or previous element of the app after F6, as the Tab key belongs to the web page. */
  private _moveAppFocusOnF6(direction: 1 | -1) {
    const focusableElements = [
      ...document.querySelectorAll<HTMLElement>("a[href], button:not(:disabled), input, textarea, [tabindex]"),
    ];
    const reachableElements = focusableElements.filter(
      (one) => one === this._textArea || (one.tabIndex >= 0 && isVisibleAndNotInert(one)),
    );
    const nextElement =
      reachableElements[reachableElements.indexOf(this._textArea) + direction] ?? reachableElements[0];
    nextElement?.focus();
  }

  private _onKeyUp(event: KeyboardEvent) {
    if (!this._pressedKeys.delete(event.code)) return;
    event.preventDefault();
    const { key, code, keyCode } = event;
    this._sendTypedInput({
      is: "key",
      type: "up",
      key,
      code,
      keyCode,
      repeat: false,
      modifiers: getModifierBits(event),
    });
  }

  /** Releases all pressed keys in the web page, which wouldn't notice that they are released elsewhere. */
  private _releaseKeys() {
    for (const code of this._pressedKeys) {
      this._sendTypedInput({ is: "key", type: "up", key: "", code, keyCode: 0, repeat: false, modifiers: 0 });
    }
    this._pressedKeys.clear();
  }
}
