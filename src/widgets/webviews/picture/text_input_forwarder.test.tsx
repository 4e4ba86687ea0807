import { expect, onTestFinished, test, vi } from "vitest";
import type { FocusedTextField } from "../../../platform/live_view_protocol.ts";
import type { RequestWithoutLiveViewNumber } from "./picture_connection.ts";
import { TextInputForwarder } from "./text_input_forwarder.ts";

const fieldType = { type: "text", inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
const fieldRect = { x: 10, y: 20, width: 200, height: 30 };

const dispatchEvent = (field: Element, type: string, more = {}) =>
  field.dispatchEvent(Object.assign(new Event(type), more));
/** Writes a word after the text `before` as a phone's keyboard does: as a composition that may still change. */
function composeWord(field: HTMLTextAreaElement, before: string, word: string) {
  dispatchEvent(field, "compositionstart");
  dispatchEvent(field, "compositionupdate", { data: word });
  field.value = before + word;
  field.setSelectionRange(field.value.length, field.value.length);
  dispatchEvent(field, "input", { isComposing: true });
}
/** Ends the composition when the field loses the focus, with the same events as Firefox. */
const endCompositionOnBlur = (field: HTMLTextAreaElement, word: string) =>
  field.addEventListener("blur", () => {
    dispatchEvent(field, "input", { isComposing: true });
    dispatchEvent(field, "compositionend", { data: word });
    dispatchEvent(field, "input", { isComposing: false });
  });

test("holds back text that is typed after a tap until the page has the focus in that field", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  const tapField = () => typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);

  tapField();
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  hiddenField.value = "Soup";
  tapField();
  // Presses Ctrl+A, which selects the text in the hidden field, as the page doesn't have it yet.
  const selectAll = new KeyboardEvent("keydown", { key: "a", ctrlKey: true, bubbles: true, cancelable: true });
  expect(hiddenField.dispatchEvent(selectAll)).toBe(true);
  hiddenField.setSelectionRange(0, 4);
  hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect(sentRequests).toEqual([]);
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState } satisfies FocusedTextField);
  expect(sentRequests).toMatchObject([
    { is: "insert", text: "Soup" },
    { is: "caret", startDelta: -4, endDelta: 0 },
    { key: "Enter", type: "down" },
    { key: "Enter", type: "up" },
  ]);
});

test("sends typed text once, before a finger goes on to the next field", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  const nextRect = { ...fieldRect, y: 80 };
  for (const [at, text] of [
    [fieldRect, "Soup"],
    [nextRect, "Bread"],
  ] as const) {
    typing.flushTextAndAllowPageFocus();
    typing.openKeyboardFor({ ...fieldType, ...at, fixed: false }, at);
    (document.activeElement as HTMLTextAreaElement).value = text;
  }
  expect(sentRequests).toMatchObject([{ is: "insert", text: "Soup" }]);
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  typing.syncWithPageField({ ...fieldType, ...nextRect, ...focusedState, focus: 2 });
  expect(sentRequests).toMatchObject([{ text: "Soup" }, { is: "insert", text: "Bread" }]);
});

test("ends a composed word in its own field and sends it once when the user taps a password field", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "", "mara");
  endCompositionOnBlur(hiddenField, "mara");
  typing.flushTextAndAllowPageFocus();
  const expectedRequests = [{ is: "insert", text: "mara" }];
  expect(sentRequests).toMatchObject(expectedRequests);
  // Taps into the word, where the caret then stays.
  typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState, value: "mara", start: 2, end: 2 });
  expect([document.activeElement, hiddenField.selectionStart]).toEqual([hiddenField, 2]);
  const nextRect = { ...fieldRect, y: 80 };
  typing.openKeyboardFor({ ...fieldType, ...nextRect, type: "password", fixed: false }, nextRect);
  expect((document.activeElement as HTMLInputElement).type).toBe("password");
  expect(sentRequests).toMatchObject(expectedRequests);
  // Types into the next field. The word composed in the first field must not hold back this text.
  (document.activeElement as HTMLInputElement).value = "secret";
  typing.syncWithPageField({ ...fieldType, ...nextRect, ...focusedState, type: "password", focus: 2 });
  expect(sentRequests[1]).toMatchObject({ is: "insert", text: "secret" });
});

test("writes nothing into the former field after a tap without effect", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  typing.syncWithPageField({
    ...fieldType,
    ...fieldRect,
    focus: 1,
    value: "Mara",
    start: 4,
    end: 4,
    maxLength: null,
    readOnly: false,
  });
  const nextRect = { ...fieldRect, y: 80 };
  typing.openKeyboardFor({ ...fieldType, ...nextRect, fixed: false }, nextRect);
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "", "Hello");
  endCompositionOnBlur(hiddenField, "Hello");
  typing.discardWaitingTextAndKeys();
  vi.advanceTimersByTime(10_000);
  expect([sentRequests, document.activeElement === hiddenField, hiddenField.value]).toEqual([[], false, "Mara"]);
});

test("keeps a selection that the page makes when it opens a filled field", () => {
  const focusedState = { focus: 1, value: "100", start: 0, end: 3, maxLength: null, readOnly: false };
  for (const isTapped of [false, true]) {
    const typing = new TextInputForwarder(document.body, () => undefined);
    onTestFinished(() => typing.dispose());
    if (isTapped) typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);
    typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
    const hiddenField = document.activeElement as HTMLTextAreaElement;
    expect([hiddenField.value, hiddenField.selectionStart, hiddenField.selectionEnd]).toEqual(["100", 0, 3]);
  }
});

test("sends each letter of a composed amount once while the page reformats it, and then shows its text", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  const reportPageText = (value: string) => {
    const focusedState = { focus: 1, value, start: value.length, end: value.length, maxLength: null, readOnly: false };
    typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
    vi.advanceTimersByTime(1000);
  };
  typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "", "5");
  // The page's field has the focus only now, and gets the waiting text although the word isn't complete.
  reportPageText("");
  composeWord(hiddenField, "", "5k");
  reportPageText("5,000");
  composeWord(hiddenField, "", "5k0");
  reportPageText("50,000");
  expect(sentRequests).toMatchObject(["5", "k", "0"].map((text) => ({ is: "insert", text })));
  expect(hiddenField.value).toBe("5k0");
  dispatchEvent(hiddenField, "compositionend", { data: "5k0" });
  vi.advanceTimersByTime(1000);
  expect([hiddenField.value, sentRequests.length]).toEqual(["50,000", 3]);
});

test.each([
  { before: "", word: "250000", changedWord: "", result: "" },
  { before: "", word: "3456789", changedWord: "345", result: "345" },
  // The user types after "99" before the page's field has the focus.
  { before: "99", word: "2345", changedWord: "", result: "99" },
])("changes $word to '$changedWord' as a whole although the page has written out the amount", (example) => {
  const pageField = { focus: 1, value: example.before, maxLength: null, readOnly: false };
  let [start, end] = [example.before.length, example.before.length];
  const typing = new TextInputForwarder(document.body, (request) => {
    if (request.is === "caret") {
      const clamp = (index: number) => Math.min(Math.max(index, 0), pageField.value.length);
      [start, end] = [clamp(start + request.startDelta), clamp(end + request.endDelta)];
    } else if (request.is === "insert") {
      const text = pageField.value.slice(0, start) + request.text + pageField.value.slice(end);
      pageField.value = text && Number(text.replaceAll(",", "")).toLocaleString("en-US");
      start = end = pageField.value.length;
    }
  });
  onTestFinished(() => typing.dispose());
  const reportPageField = () => typing.syncWithPageField({ ...fieldType, ...fieldRect, ...pageField, start, end });
  typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);
  composeWord(document.activeElement as HTMLTextAreaElement, "", example.word);
  reportPageField();
  reportPageField();
  composeWord(document.activeElement as HTMLTextAreaElement, "", example.changedWord);
  expect(pageField.value).toBe(example.result);
});

test("doesn't repeat a chat message when a phone's keyboard changes the first word of the next one", () => {
  const insertedTexts: string[] = [];
  const typing = new TextInputForwarder(document.body, (request) => {
    if (request.is === "insert") insertedTexts.push(request.text);
  });
  onTestFinished(() => typing.dispose());
  typing.openKeyboardFor({ ...fieldType, ...fieldRect, fixed: false }, fieldRect);
  const reportEmptyPageField = () => {
    const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
    typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  };
  reportEmptyPageField();
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "", "Hello");
  // The keyboard's Enter key adds a line, for which the page gets Enter, and sends the message.
  composeWord(hiddenField, "Hello", "\n");
  reportEmptyPageField();
  for (const word of ["wird", "world"]) composeWord(hiddenField, "Hello\n", word);
  expect(insertedTexts.join(" ")).not.toMatch(/Hello.*Hello/s);
});

test("deletes only the composed word, not the text before it", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const focusedState = { focus: 1, value: "Hello ", start: 6, end: 6, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState, type: "content" });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "Hello ", "q");
  dispatchEvent(hiddenField, "compositionupdate", { data: "" });
  hiddenField.value = "Hello ";
  dispatchEvent(hiddenField, "input", { isComposing: true });
  dispatchEvent(hiddenField, "compositionend", { data: "" });
  expect(sentRequests).toMatchObject([
    { is: "compose", text: "q" },
    { is: "compose", text: "" },
  ]);
});

test("writes and corrects words in later lines of an editor", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const focusedState = { focus: 1, value: "see ", start: 4, end: 4, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState, type: "content" });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  composeWord(hiddenField, "see ", "yuo");
  dispatchEvent(hiddenField, "compositionend", { data: "yuo" });
  composeWord(hiddenField, "see ", "you");
  expect(sentRequests).toMatchObject([
    { is: "compose", text: "yuo" },
    { is: "insert", text: "yuo" },
    { is: "caret", startDelta: -3, endDelta: 0 },
    { is: "compose", text: "you" },
  ]);
});

test("uses the hidden password field only while a password field of the page has the focus", () => {
  const typing = new TextInputForwarder(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  const getFocusedType = () => (document.activeElement as HTMLInputElement).type;
  typing.captureKeys();
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState, type: "password" });
  expect(getFocusedType()).toBe("password");
  typing.syncWithPageField(null);
  expect(getFocusedType()).toBe("textarea");
});

test("corrects words only where the page's own field allows it", () => {
  const typing = new TextInputForwarder(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  const autocorrectValues = [true, false, true].map((autocorrects, row) => {
    const at = { ...fieldRect, y: 80 * row };
    typing.openKeyboardFor({ ...fieldType, ...at, autocorrects, fixed: false }, at);
    return document.activeElement!.getAttribute("autocorrect");
  });
  expect(autocorrectValues).toEqual(["on", "off", "on"]);
});

test("sends the page nothing that the user types in the app, until the user goes to the page", () => {
  document.body.innerHTML = "<input aria-label='API key'><div></div>";
  const appField = document.querySelector("input")!;
  const typing = new TextInputForwarder(document.querySelector("div")!, () => undefined);
  onTestFinished(() => typing.dispose());
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  const getFocusedName = () => document.activeElement?.getAttribute("aria-label");
  appField.focus();
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  expect(getFocusedName()).toBe("API key");
  // Goes to the page by mouse. The page's field already has the focus and reports no change.
  typing.captureKeys();
  expect(getFocusedName()).toBe("Page");

  // Goes to the page by touch. The app's field still has the focus when the page focuses one of its own.
  appField.focus();
  typing.flushTextAndAllowPageFocus();
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState, focus: 2 });
  expect(getFocusedName()).toBe("Page");
});

test("sends keys that no element of the app needs to the page", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.sendKeyDownAndCaptureKeys(new KeyboardEvent("keydown", { key: "PageDown" }));
  document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "End", bubbles: true }));
  expect(sentRequests).toMatchObject([{ key: "PageDown" }, { key: "End" }]);
});

test("keeps Enter from the page while the user still holds it from a dialog that has closed", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  for (const repeat of [true, false, true])
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", code: "Enter", repeat }));
  expect(sentRequests).toMatchObject([{ repeat: false }, { repeat: true }]);
});

test("leaves the page with F6, as the Tab key belongs to the page", () => {
  document.body.innerHTML = "<button>Reload</button><div></div><button disabled>Gone</button><button>Tabs</button>";
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.querySelector("div")!, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  const pressKey = (key: string, shiftKey = false) => {
    typing.captureKeys();
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, shiftKey, bubbles: true }));
    return document.activeElement!.textContent;
  };
  expect(pressKey("Tab")).toBe("");
  expect(sentRequests).toMatchObject([{ is: "key", key: "Tab" }]);
  expect([pressKey("F6"), pressKey("F6", true)]).toEqual(["Tabs", "Reload"]);
  expect(JSON.stringify(sentRequests)).not.toContain("F6");
});

test("leaves the keys for history, tabs and pasting to the user's browser", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const isLeftToBrowser = (key: KeyboardEventInit) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { ...key, bubbles: true, cancelable: true }));
  const browserKeys = [
    { key: "ArrowLeft", altKey: true },
    { key: "[", metaKey: true },
    { key: "2", ctrlKey: true },
    { key: "Insert", shiftKey: true },
  ];
  expect(browserKeys.map(isLeftToBrowser)).toEqual([true, true, true, true]);
  expect(sentRequests).toEqual([]);
  expect(isLeftToBrowser({ key: "ArrowLeft", ctrlKey: true })).toBe(false);
});

test("deletes text before a line of an editor or before a box of a code with a phone's keyboard", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  typing.isUsingTouch = true;
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  const focusedState = { focus: 1, value: "7", maxLength: 1, readOnly: false };
  const isLeftToBrowser = [1, 0].map((caret) => {
    typing.syncWithPageField({
      ...fieldType,
      ...fieldRect,
      ...focusedState,
      focus: 2 - caret,
      start: caret,
      end: caret,
    });
    return hiddenField.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Backspace", bubbles: true, cancelable: true }),
    );
  });
  expect(isLeftToBrowser).toEqual([true, false]);
  expect(sentRequests).toMatchObject([{ is: "key", type: "down", key: "Backspace" }]);
});

test("doesn't begin the next message with the text of a sent one", async () => {
  const typing = new TextInputForwarder(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const focusedState = { focus: 1, value: "", start: 0, end: 0, maxLength: null, readOnly: false };
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  hiddenField.value = "hello";
  dispatchEvent(hiddenField, "input");
  hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  expect(hiddenField.value).toBe("");
  // Simulates sending the message by a button that leaves the focus in the field.
  composeWord(hiddenField, "", "hello");
  typing.flushTextAndAllowPageFocus();
  typing.syncWithPageField({ ...fieldType, ...fieldRect, ...focusedState });
  await vi.waitFor(() => expect(hiddenField.value).toBe(""));
});

test("leaves an accent and its letter to the user's browser, which combines them", () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const hiddenField = document.activeElement as HTMLTextAreaElement;
  const keys = ["Dead", "Shift", "E", "t"];
  const isLeftToBrowser = (key: string) =>
    hiddenField.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  expect(keys.filter(isLeftToBrowser)).toEqual(["Dead", "E"]);
  expect(sentRequests).toMatchObject([{ key: "Shift" }, { key: "t" }]);
});

test("pastes formatted text and images from other programs, and plain text on request", async () => {
  const sentRequests: RequestWithoutLiveViewNumber[] = [];
  const typing = new TextInputForwarder(document.body, (request) => sentRequests.push(request));
  onTestFinished(() => typing.dispose());
  typing.captureKeys();
  const pasteContent = (shiftKey: boolean, formats: Record<string, string>, files: File[] = []) => {
    dispatchEvent(document.activeElement!, "keydown", {
      key: "v",
      ctrlKey: true,
      shiftKey,
      getModifierState: () => false,
    });
    dispatchEvent(document.activeElement!, "paste", {
      clipboardData: { getData: (type: string) => formats[type] ?? "", files },
    });
  };
  const formattedWord = { "text/plain": "word", "text/html": "<b>word</b>" };
  pasteContent(false, formattedWord);
  pasteContent(true, formattedWord);
  pasteContent(false, {}, [new File(["x"], "screen.png", { type: "image/png" })]);
  await vi.waitFor(() => expect(sentRequests).toHaveLength(3));
  expect(sentRequests).toMatchObject([
    { is: "paste", text: "word", html: "<b>word</b>" },
    { is: "paste", text: "word", html: "" },
    { is: "paste", text: "", html: '<img src="data:image/png;base64,eA==">' },
  ]);
});
