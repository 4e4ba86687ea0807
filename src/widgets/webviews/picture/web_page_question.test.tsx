/*
 * Tests how the view of a web page's question handles focus, keys and typed text. The tests open
 * questions through `ask`, which puts one into a new store and renders the store's first question.
 * Key and mouse events then go to the rendered elements, and the checks read the focused element,
 * the text selection or the promised answer.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { WebPageQuestions } from "../../../providers/web_view/web_page_questions.ts";
import { WebPageQuestionView } from "./web_page_question.tsx";

// The second focus test ends with two questions still rendered, and its spy on `select` would
// otherwise reach the next test.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

/**
 * Hands back the answer as a promise, to be awaited only after a key press has closed the
 * question.
 */
function ask(details: Parameters<WebPageQuestions["ask"]>[0]) {
  const questions = new WebPageQuestions();
  const answer = questions.ask(details);
  const { unmount } = render(<WebPageQuestionView question={questions.first!} />);
  return {
    answer,
    unmount,
    // Uses the same question object again, so text kept in its `fields` outlives the unmounted
    // view.
    renderAgain: () => render(<WebPageQuestionView question={questions.first!} />),
  };
}

test("names the website in its questions, so that they can't look like the app's own", () => {
  ask({ kind: "prompt", message: "Enter your API key again", host: "stranger.test" });
  expect(screen.getByRole("dialog", { name: "stranger.test says" })).toBeTruthy();
});

test("gives OK the focus, but ignores the key that is still down from the page's button", () => {
  ask({ kind: "confirm", message: "Leave the faction?", host: "game.test" });
  const okButton = screen.getByRole("button", { name: "OK" });
  // A confirm question has no input, so the last button gets the focus: OK, after Cancel.
  expect(document.activeElement).toBe(okButton);
  // A browser presses the focused button unless the event is cancelled. `fireEvent` returns false for that.
  expect([true, false].map((repeat) => fireEvent.keyDown(okButton, { key: "Enter", repeat }))).toEqual([false, true]);
});

test("takes no focus from a field in which the user is typing, and gives no button the focus while they may be", () => {
  // Real browsers also focus a field whose text is selected.
  vi.spyOn(HTMLInputElement.prototype, "select").mockImplementation(function (this: HTMLInputElement) {
    // Makes a stray `select()` visible as moved focus in the last check.
    this.focus();
  });
  // An unexpected question focuses its card, a DIV, so that Enter presses no button.
  const { unmount } = ask({ kind: "beforeunload", host: "game.test", isUnexpected: true });
  expect(document.activeElement?.tagName).toBe("DIV");
  unmount();
  const { container } = render(<input />);
  const fieldOfApp = container.querySelector("input")!;
  fieldOfApp.focus();
  ask({ kind: "confirm", message: "Sure?", host: "game.test" });
  ask({ kind: "prompt", message: "How much?", initial: "250", host: "game.test" });
  expect(document.activeElement).toBe(fieldOfApp);
});

test("keeps the focus and, while another tab is shown, the typed text", async () => {
  const { answer, unmount, renderAgain } = ask({ kind: "prompt", message: "How much?", initial: "250", host: "" });
  const getField = () => screen.getByRole<HTMLInputElement>("textbox", { name: "How much?" });
  const getSelection = () => [getField().selectionStart, getField().selectionEnd];
  // The value still equals the initial "250", so all three characters are selected, from 0 to 3.
  expect([document.activeElement, getSelection()]).toEqual([getField(), [0, 3]]);
  fireEvent.change(getField(), { target: { value: "10" } });
  unmount();
  renderAgain();
  // "10" differs from the initial "250", so nothing is selected and the caret stays at the end, at
  // 2.
  expect([getField().value, getSelection()]).toEqual(["10", [2, 2]]);
  // The field is the first control and OK the last, so Shift+Tab wraps backwards and Tab wraps
  // forwards.
  fireEvent.keyDown(getField(), { key: "Tab", shiftKey: true });
  expect(document.activeElement).toBe(screen.getByRole("button", { name: "OK" }));
  fireEvent.keyDown(document.activeElement!, { key: "Tab" });
  expect(document.activeElement).toBe(getField());
  // A browser moves the focus on a click unless the event is cancelled. `fireEvent` returns false for that.
  const cardAndArea = [screen.getByRole("dialog"), screen.getByRole("dialog").parentElement!];
  expect(cardAndArea.map((element) => fireEvent.mouseDown(element))).toEqual([true, false]);
  fireEvent.keyDown(getField(), { key: "Enter" });
  expect(await answer).toMatchObject({ text: "10" });
});
