/*
 * Drives Typing from two sides: events on its hidden field play the user, and calls of
 * followPageField play the web page's reports. The requests that result land in an array, and
 * comparing it with toMatchObject checks their number and order but ignores unlisted properties
 * such as the turn. Tests reach the hidden field through document.activeElement, so a tap,
 * captureKeys or a first report has to focus it beforehand. Focus and the document are shared by
 * the tests, which is why every instance is disposed when its test ends.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { FocusedTextField } from "../../../platform/live_view_protocol.ts";
import type { PictureAreaRequest } from "./picture_connection.ts";
import { Typing } from "./typing.ts";

/**
 * Spread into both taps and page reports. Entries spread or written later win, which is how single
 * tests turn the field into a password field or an editor.
 */
const kind = { type: "text", inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
/**
 * Typing recognizes a tapped field by its position, with a tolerance below 2 pixels. The tests'
 * second field at y 80 is 60 pixels away and so counts as another one.
 */
const place = { x: 10, y: 20, width: 200, height: 30 };

/**
 * A plain event with assigned properties is enough, as the handlers only read them. It neither
 * bubbles nor can be cancelled, so it has to be dispatched on the hidden field itself.
 */
const tell = (field: Element, type: string, more = {}) => field.dispatchEvent(Object.assign(new Event(type), more));
/** Writes a word after the text `before` as a phone's keyboard does: as a composition that may still change. */
function compose(field: HTMLTextAreaElement, before: string, word: string) {
  // The order matters: the start clears the former word, and the update supplies the new one
  // before the input event makes Typing read it.
  tell(field, "compositionstart");
  tell(field, "compositionupdate", { data: word });
  field.value = before + word;
  // Typing finds the start of the word by counting back from the caret: after "see " and "yuo" the
  // caret is at 7, so the word starts at 7 - 3 = 4.
  field.setSelectionRange(field.value.length, field.value.length);
  tell(field, "input", { isComposing: true });
}

test("holds back text that is typed after a tap until the page has the focus in that field", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  const tap = () => typing.openKeyboardFor({ ...kind, ...place, fixed: false }, place);

  tap();
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  hiddenField.value = "Soup";
  // A second tap at the same place, while the first still waits for the page, must keep "Soup". A
  // tap elsewhere would empty the hidden field.
  tap();
  // Ctrl+A selects the text in the hidden field. The page doesn't have it yet.
  const selectAll = new KeyboardEvent("keydown", { key: "a", ctrlKey: true, bubbles: true, cancelable: true });
  // dispatchEvent returns true when no handler has called preventDefault, so the browser still
  // carries out the shortcut in the hidden field.
  expect(hiddenField.dispatchEvent(selectAll)).toBe(true);
  hiddenField.setSelectionRange(0, 4);
  // Enter can't be sent yet either. It is queued, as it would otherwise reach the page before the
  // text that it follows.
  hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect(sent).toEqual([]);
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  // The report matches the tapped place and releases everything in order: the text, then the
  // caret, as the selection 0 to 4 doesn't begin at the end of "Soup", then the queued Enter.
  typing.followPageField({ ...kind, ...place, ...there } satisfies FocusedTextField);
  expect(sent).toMatchObject([
    { is: "insert", text: "Soup" },
    { is: "caret", start: 0, end: 4 },
    { key: "Enter", type: "down" },
    { key: "Enter", type: "up" },
  ]);
});

test("sends typed text once, before a finger goes on to the next field", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  const next = { ...place, y: 80 };
  for (const [at, text] of [
    [place, "Soup"],
    [next, "Bread"],
  ] as const) {
    // Does nothing in the first round, when no text waits. In the second, it sends "Soup" while
    // the page's former field can still receive it, and empties the hidden field.
    typing.flush();
    typing.openKeyboardFor({ ...kind, ...at, fixed: false }, at);
    (document.activeElement as HTMLTextAreaElement).value = text;
  }
  expect(sent).toMatchObject([{ is: "insert", text: "Soup" }]);
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  // A late report of the former field must not release "Bread": its y is 20, but the last tap was
  // at 80. Only the next report matches.
  typing.followPageField({ ...kind, ...place, ...there });
  typing.followPageField({ ...kind, ...next, ...there, focus: 2 });
  expect(sent).toMatchObject([{ text: "Soup" }, { is: "insert", text: "Bread" }]);
});

test("ends a composed word in its own field and sends it once when the user taps a password field", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.followPageField({ ...kind, ...place, ...there });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  compose(hiddenField, "", "mara");
  // Browsers end a composition this way when the field loses the focus.
  hiddenField.addEventListener("blur", () => tell(hiddenField, "compositionend", { data: "mara" }));
  // Ends the word in the page with an insert at once. The compositionend that follows on blur then
  // finds no open word and must not insert it again.
  typing.flush();
  const whole = [
    { is: "compose", text: "mara" },
    { is: "insert", text: "mara" },
  ];
  expect(sent).toMatchObject(whole);
  // After a tap into the word, the caret stays there.
  typing.openKeyboardFor({ ...kind, ...place, fixed: false }, place);
  // Typing has blurred and refocused the hidden field to end the word, so the caret has to come
  // from the page's report: 2, not the end at 4.
  typing.followPageField({ ...kind, ...place, ...there, value: "mara", start: 2, end: 2 });
  expect([document.activeElement, hiddenField.selectionStart]).toEqual([hiddenField, 2]);
  const next = { ...place, y: 80 };
  // A password needs the other hidden field. Moving the focus there blurs the first one and fires
  // compositionend once more, which must still send nothing.
  typing.openKeyboardFor({ ...kind, ...next, type: "password", fixed: false }, next);
  expect((document.activeElement as HTMLInputElement).type).toBe("password");
  expect(sent).toMatchObject(whole);
  // The next field doesn't wait for the end of the composition.
  (document.activeElement as HTMLInputElement).value = "secret";
  typing.followPageField({ ...kind, ...next, ...there, type: "password", focus: 2 });
  expect(sent[2]).toMatchObject({ is: "insert", text: "secret" });
});

test("writes nothing into the former field after a tap without effect", () => {
  // Has to precede the tap, which starts the timer that the test later runs down.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  typing.followPageField({
    ...kind,
    ...place,
    focus: 1,
    value: "Mara",
    start: 4,
    end: 4,
    maxLength: null,
    readOnly: false,
  });
  const next = { ...place, y: 80 };
  typing.openKeyboardFor({ ...kind, ...next, fixed: false }, next);
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  hiddenField.value = "Hello";
  // Stops the wait, drops "Hello" and restores the text and caret of the field that still has the
  // page's focus.
  typing.discardWaitingText();
  // Goes well beyond the 3 seconds that a tap waits. A timer left running would send "Hello" into
  // the former field.
  vi.advanceTimersByTime(10_000);
  expect([sent, document.activeElement === hiddenField, hiddenField.value]).toEqual([[], false, "Mara"]);
});

test("keeps a selection that the page makes when it opens a filled field", () => {
  const there = { focus: 1, value: "100", start: 0, end: 3, maxLength: null, readOnly: false };
  // The two rounds take different paths: without a tap, the report itself focuses the hidden
  // field; after a tap, it ends the wait with no typed text. Both must restore the selection after
  // focusing.
  for (const isTapped of [false, true]) {
    const typing = new Typing(document.body, () => undefined);
    onTestFinished(() => typing.dispose());
    if (isTapped) typing.openKeyboardFor({ ...kind, ...place, fixed: false }, place);
    typing.followPageField({ ...kind, ...place, ...there });
    const hiddenField = document.activeElement as HTMLTextAreaElement;
    expect([hiddenField.value, hiddenField.selectionStart, hiddenField.selectionEnd]).toEqual(["100", 0, 3]);
  }
});

test("deletes only the composed word, not the text before it", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const line = { focus: 1, value: "Hello ", start: 6, end: 6, maxLength: null, readOnly: false };
  typing.followPageField({ ...kind, ...place, ...line });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  compose(hiddenField, "Hello ", "q");
  // The empty update comes first, so the input event finds no word but a composition that is still
  // open. That is sent as an empty compose, which removes "q" and leaves "Hello " alone.
  tell(hiddenField, "compositionupdate", { data: "" });
  hiddenField.value = "Hello ";
  tell(hiddenField, "input", { isComposing: true });
  // Must add no request, as the empty compose has already ended the word in the page. An insert
  // here would be a third entry.
  tell(hiddenField, "compositionend", { data: "" });
  expect(sent).toMatchObject([
    { is: "compose", text: "q" },
    { is: "compose", text: "" },
  ]);
});

test("writes and corrects words in later lines of an editor", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const line = { focus: 1, value: "see ", start: 4, end: 4, maxLength: null, readOnly: false };
  // The type "content" stands for an editor, where Typing knows only the text around the caret and
  // can't give positions for a replacement.
  typing.followPageField({ ...kind, ...place, ...line, type: "content" });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  compose(hiddenField, "see ", "yuo");
  tell(hiddenField, "compositionend", { data: "yuo" });
  // Composes over the finished word: the text keeps its length of 7 and the word starts at 4, so
  // the range 4 to 7 is replaced. It differs from the caret at 7, so the word is selected first.
  compose(hiddenField, "see ", "you");
  expect(sent).toMatchObject([
    { is: "compose", text: "yuo" },
    { is: "insert", text: "yuo" },
    { is: "caret", start: 4, end: 7 },
    { is: "compose", text: "you" },
  ]);
  expect(sent.filter((request) => "replace" in request)).toEqual([]);
});

test("uses the hidden password field only while a password field of the page has the focus", () => {
  const typing = new Typing(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  // A textarea reports "textarea" as its type, so one property tells the two hidden fields apart.
  const getFocusedType = () => (document.activeElement as HTMLInputElement).type;
  typing.captureKeys();
  typing.followPageField({ ...kind, ...place, ...there, type: "password" });
  expect(getFocusedType()).toBe("password");
  typing.followPageField(null);
  expect(getFocusedType()).toBe("textarea");
});

test("corrects words only where the page's own field allows it", () => {
  const typing = new Typing(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  // The taps share one hidden field, so the third row shows that "off" doesn't stick after the
  // second. Each row lies 80 pixels lower and counts as a new field.
  const corrected = [true, false, true].map((autocorrects, row) => {
    const at = { ...place, y: 80 * row };
    typing.openKeyboardFor({ ...kind, ...at, autocorrects, fixed: false }, at);
    return document.activeElement!.getAttribute("autocorrect");
  });
  expect(corrected).toEqual(["on", "off", "on"]);
});

test("sends the page nothing that the user types in the app, until the user goes to the page", () => {
  document.body.innerHTML = "<input aria-label='API key'><div></div>";
  const own = document.querySelector("input")!;
  const typing = new Typing(document.querySelector("div")!, () => undefined);
  onTestFinished(() => typing.dispose());
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  const getFocusedName = () => document.activeElement?.getAttribute("aria-label");
  own.focus();
  // The page focuses a field while the user is in the app's own one. Typing takes over the field's
  // data but must leave the focus, or the rest of the key would go to the page.
  typing.followPageField({ ...kind, ...place, ...there });
  expect(getFocusedName()).toBe("API key");
  // By mouse: the page's field already has the focus and reports no change.
  typing.captureKeys();
  expect(getFocusedName()).toBe("Page");

  // By touch: the app's field still has the focus when the page focuses one of its own.
  own.focus();
  // Records which element had the focus at the touch, and when. For 3 seconds, that element no
  // longer keeps the page from taking the focus.
  typing.flush();
  // Needs a new focus number. With 1 again, the report would count as an update of the same field
  // and wouldn't move the focus.
  typing.followPageField({ ...kind, ...place, ...there, focus: 2 });
  expect(getFocusedName()).toBe("Page");
});

test("sends keys that no element of the app needs to the page", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  // The event is handed over directly, as no element has received it. The call also focuses the
  // hidden field, so the next key arrives there by itself.
  typing.captureKey(new KeyboardEvent("keydown", { key: "PageDown" }));
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "End", bubbles: true }));
  expect(sent).toMatchObject([{ key: "PageDown" }, { key: "End" }]);
});

test("leaves the page with F6, as the Tab key belongs to the page", () => {
  // The div holds the hidden fields, so their place in the focus order is between the buttons. The
  // disabled button comes right after them and has to be skipped.
  document.body.innerHTML = "<button>Reload</button><div></div><button disabled>Gone</button><button>Tabs</button>";
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.querySelector("div")!, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  const press = (key: string, shiftKey = false) => {
    // Brings the focus back before each key, as F6 has moved it to a button.
    typing.captureKeys();
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, shiftKey, bubbles: true }));
    return document.activeElement!.textContent;
  };
  // The empty text is that of the hidden field: Tab goes to the page and doesn't move the app's
  // focus.
  expect(press("Tab")).toBe("");
  expect(sent).toMatchObject([{ is: "key", key: "Tab" }]);
  expect([press("F6"), press("F6", true)]).toEqual(["Tabs", "Reload"]);
  expect(JSON.stringify(sent)).not.toContain("F6");
});

test("leaves the keys for history, tabs and pasting to the user's browser", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const isLeftToBrowser = (key: KeyboardEventInit) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { ...key, bubbles: true, cancelable: true }));
  const own = [
    { key: "ArrowLeft", altKey: true },
    { key: "[", metaKey: true },
    { key: "2", ctrlKey: true },
    { key: "Insert", shiftKey: true },
  ];
  expect(own.map(isLeftToBrowser)).toEqual([true, true, true, true]);
  expect(sent).toEqual([]);
  // The counterpart: with Ctrl instead of Alt, the arrow key belongs to the page, so its default
  // is prevented.
  expect(isLeftToBrowser({ key: "ArrowLeft", ctrlKey: true })).toBe(false);
});

test("deletes text before a line of an editor or before a box of a code with a phone's keyboard", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  typing.isUsingTouch = true;
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  const there = { focus: 1, value: "7", maxLength: 1, readOnly: false };
  // With the caret at 1, Backspace has a character to delete in the hidden field and is left to
  // it. At 0 there is nothing before the caret, so the key itself goes to the page.
  const isLeftToBrowser = [1, 0].map((caret) => {
    // Gives each round its own focus number, 1 and then 2, so that the caret is adopted at once as
    // that of a new field.
    typing.followPageField({ ...kind, ...place, ...there, focus: 2 - caret, start: caret, end: caret });
    return hiddenField.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Backspace", bubbles: true, cancelable: true }),
    );
  });
  expect(isLeftToBrowser).toEqual([true, false]);
  expect(sent).toMatchObject([{ is: "key", type: "down", key: "Backspace" }]);
});

test("doesn't begin the next message with the text of a sent one", async () => {
  const typing = new Typing(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const there = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.followPageField({ ...kind, ...place, ...there });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  hiddenField.value = "hello";
  tell(hiddenField, "input");
  hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  // Enter lets the page's next text in without delay, so the emptied field is followed at once.
  typing.followPageField({ ...kind, ...place, ...there });
  expect(hiddenField.value).toBe("");
  // The message is sent by a button that leaves the focus in the field.
  compose(hiddenField, "", "hello");
  // Closes the composition with an insert. While it was open, the page's empty text would be held
  // back.
  typing.flush();
  typing.followPageField({ ...kind, ...place, ...there });
  // Without Enter, a differing text is put off until 250 ms after the last typing, as it may be
  // out of date. The hidden field therefore empties later.
  await vi.waitFor(() => expect(hiddenField.value).toBe(""));
});

test("leaves an accent and its letter to the user's browser, which combines them", () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  // Shift comes between the accent and its letter and must not cancel the accent. "E" uses it up,
  // so "t" is sent as a normal key.
  const keys = ["Dead", "Shift", "E", "t"];
  const writes = (key: string) =>
    hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  expect(keys.filter(writes)).toEqual(["Dead", "E"]);
  expect(sent).toMatchObject([{ key: "Shift" }, { key: "t" }]);
});

test("pastes formatted text and images from other programs, and plain text on request", async () => {
  const sent: PictureAreaRequest[] = [];
  const typing = new Typing(document.body, (request) => sent.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const paste = (shiftKey: boolean, formats: Record<string, string>, files: File[] = []) => {
    // The paste event doesn't tell whether Shift was held, so Typing remembers it from this key
    // press.
    tell(document.activeElement!, "keydown", { key: "v", ctrlKey: true, shiftKey, getModifierState: () => false });
    tell(document.activeElement!, "paste", {
      clipboardData: { getData: (type: string) => formats[type] ?? "", files },
    });
  };
  const word = { "text/plain": "word", "text/html": "<b>word</b>" };
  paste(false, word);
  paste(true, word);
  // Without text or HTML, the image is used. With either, it would be ignored.
  paste(false, {}, [new File(["x"], "screen.png", { type: "image/png" })]);
  // The image is read asynchronously, so its request comes after the two others.
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent).toMatchObject([
    { is: "paste", text: "word", html: "<b>word</b>" },
    { is: "paste", text: "word", html: "" },
    { is: "paste", text: "", html: '<img src="data:image/png;base64,eA==">' },
  ]);
});
