import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import JavascriptDialog from "./javascript_dialog.tsx";

afterEach(cleanup);

test("names the website in its dialogs, so that they can't look like the app's own", () => {
  render(<JavascriptDialog kind="prompt" message="Enter your API key again" initial="" host="stranger.test" />);
  expect(screen.getByText("stranger.test says")).toBeTruthy();
});

test("gives OK the focus, but ignores the key that is still down from the page's button", () => {
  render(<JavascriptDialog kind="confirm" message="Leave the faction?" initial="" host="game.test" />);
  const okButton = screen.getByRole("button", { name: "OK" });
  expect(document.activeElement).toBe(okButton);
  // A browser presses the focused button unless the event is cancelled. `fireEvent` returns false for that.
  expect([true, false].map((repeat) => fireEvent.keyDown(okButton, { key: "Enter", repeat }))).toEqual([false, true]);
});

test("gives no button the focus if the question appears while the user may be typing elsewhere", () => {
  render(<JavascriptDialog kind="beforeunload" message="" initial="" host="game.test" isUnexpected />);
  expect(document.activeElement?.tagName).toBe("DIV");
});

test("selects a prompt's default text, so that typing replaces it, but not the typed text", () => {
  render(<JavascriptDialog kind="prompt" message="How much?" initial="250" host="game.test" />);
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "How much?" });
  const getSelection = () => [field.selectionStart, field.selectionEnd];
  expect([document.activeElement, getSelection()]).toEqual([field, [0, 3]]);
  fireEvent.change(field, { target: { value: "1" } });
  expect(getSelection()).toEqual([1, 1]);
});
