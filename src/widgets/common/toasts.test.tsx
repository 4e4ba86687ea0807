import { ThemeProvider } from "@mui/material/styles";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { theme } from "./theme.ts";
import Toasts, { addToast, closeAllToasts, closeToastsWithTimeLimit } from "./toasts.tsx";

beforeEach(() => {
  clearRegistry();
  vi.useFakeTimers();
  render(<Toasts />);
});
afterEach(() => {
  act(closeAllToasts);
  advanceTime(1000);
  vi.useRealTimers();
  vi.restoreAllMocks();
  cleanup();
});

const advanceTime = (ms: number) => act(() => vi.advanceTimersByTime(ms));
const addTestToast = (text: string, options = {}) => act(() => addToast({ text, ...options }));
const getToastTexts = () => screen.queryAllByRole("status").map(({ textContent }) => textContent);

test("adds toasts to a live region that screen readers know already", () => {
  const liveRegion = document.querySelector("[aria-live=polite]");
  addTestToast("Added Ann");
  expect(liveRegion?.contains(screen.getByRole("status"))).toBe(true);
});

test("a swipe closes a toast, unless the finger was down before the toast appeared", () => {
  addTestToast("Off", { seconds: 9, action: { text: "Undo", run: () => undefined } });
  const toast = screen.getByRole("status");
  fireEvent.pointerUp(toast, { clientX: 200, clientY: 800 });
  advanceTime(300);
  expect(getToastTexts()).toEqual(["OffUndo"]);
  fireEvent.pointerDown(toast, { clientX: 200, clientY: 800 });
  fireEvent.pointerUp(toast, { clientX: 300, clientY: 800 });
  advanceTime(300);
  expect(getToastTexts()).toEqual([]);
});

test("takes taps on a button for a moment after its time is over, but only one", () => {
  const undo = vi.fn();
  addTestToast("Off", { seconds: 9, action: { text: "Undo", run: undo } });
  advanceTime(9400);
  const button = screen.getByText("Undo");
  act(() => button.click());
  expect(button.closest(".leaving")).not.toBeNull();
  advanceTime(200);
  expect([undo.mock.calls.length, getToastTexts()]).toEqual([1, []]);
});

test("limits the number of short messages and shows each once; toasts with a button or without a time limit stay", () => {
  addTestToast("Requesting", { seconds: null });
  addTestToast("A waste", { seconds: 9, elementInsteadOfText: <p role="status">A waste</p> });
  addTestToast("Hidden", { seconds: 9, action: { text: "Undo", run: () => undefined } });
  for (const text of ["Back", "Added Ann", "Back", "Added Bob", "Added Cem"]) addTestToast(text);
  advanceTime(300);
  expect(getToastTexts()).toEqual(["Requesting", "A waste", "HiddenUndo", "Back", "Added Bob", "Added Cem"]);
  advanceTime(3000);
  expect(getToastTexts()).toEqual(["Requesting", "A waste", "HiddenUndo"]);
  act(() => screen.getByText("Undo").click());
  advanceTime(300);
  expect(getToastTexts()).toEqual(["Requesting", "A waste"]);
  act(closeToastsWithTimeLimit);
  advanceTime(300);
  expect(getToastTexts()).toEqual(["Requesting"]);
});

test("a toast replaces an earlier one about the same subject", () => {
  addTestToast("Drugs notification set", { subject: "drugs" });
  addTestToast("Energy notification set", { subject: "energy" });
  addTestToast("Drugs notification cancelled!", { subject: "drugs" });
  expect(getToastTexts()).toEqual(["Energy notification set", "Drugs notification cancelled!"]);
});

test("a toast that appears while the app is hidden stays until the user has returned", () => {
  const documentHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  addTestToast("The chain is about to end");
  advanceTime(60_000);
  expect(getToastTexts()).toHaveLength(1);
  documentHidden.mockReturnValue(false);
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  advanceTime(2900);
  expect(getToastTexts()).toHaveLength(1);
  advanceTime(400);
  expect(getToastTexts()).toHaveLength(0);
});

test("screen readers reach a toast over a dialog, but not the app below", () => {
  const app = document.body.appendChild(document.createElement("div"));
  app.id = "app";
  render(
    <ThemeProvider theme={theme}>
      <button type="button">Below</button>
      <KuvoDialog name="Dialog" onClose={() => undefined}>
        Text
      </KuvoDialog>
    </ThemeProvider>,
    { container: app },
  );
  addTestToast("Hidden", { action: { text: "Undo", run: () => undefined } });
  const reachableButtons = screen.getAllByRole("button").map(({ textContent }) => textContent);
  cleanup();
  app.remove();
  expect(reachableButtons).toEqual(["Undo"]);
});
