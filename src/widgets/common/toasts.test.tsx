import { ThemeProvider } from "@mui/material/styles";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { theme } from "./theme.ts";
import Toasts, { addToast, dismissTimedToasts, dismissToasts } from "./toasts.tsx";

beforeEach(() => {
  clearRegistry();
  vi.useFakeTimers();
  render(<Toasts />);
});
afterEach(() => {
  act(dismissToasts);
  later(1000);
  vi.useRealTimers();
  vi.restoreAllMocks();
  cleanup();
});

const later = (ms: number) => act(() => vi.advanceTimersByTime(ms));
const say = (text: string, more = {}) => act(() => addToast({ text, ...more }));
const shown = () => screen.queryAllByRole("status").map(({ textContent }) => textContent);

test("adds toasts to a live region that screen readers know already", () => {
  const known = document.querySelector("[aria-live=polite]");
  say("Added Ann");
  expect(known?.contains(screen.getByRole("status"))).toBe(true);
});

test("a swipe closes a toast, unless the finger was down before the toast appeared", () => {
  say("Off", { seconds: 9, action: { text: "Undo", run: () => undefined } });
  const toast = screen.getByRole("status");
  fireEvent.pointerUp(toast, { clientX: 200, clientY: 800 });
  later(300);
  expect(shown()).toEqual(["OffUndo"]);
  fireEvent.pointerDown(toast, { clientX: 200, clientY: 800 });
  fireEvent.pointerUp(toast, { clientX: 300, clientY: 800 });
  later(300);
  expect(shown()).toEqual([]);
});

test("limits the number of short messages and shows each once; toasts with a button or without a time limit stay", () => {
  say("Requesting", { seconds: null });
  say("A waste", { seconds: 9, content: <p role="status">A waste</p> });
  say("Hidden", { seconds: 9, action: { text: "Undo", run: () => undefined } });
  for (const text of ["Back", "Added Ann", "Back", "Added Bob", "Added Cem"]) say(text);
  later(300);
  expect(shown()).toEqual(["Requesting", "A waste", "HiddenUndo", "Back", "Added Bob", "Added Cem"]);
  later(3000);
  expect(shown()).toEqual(["Requesting", "A waste", "HiddenUndo"]);
  act(() => screen.getByText("Undo").click());
  later(300);
  expect(shown()).toEqual(["Requesting", "A waste"]);
  act(dismissTimedToasts);
  later(300);
  expect(shown()).toEqual(["Requesting"]);
});

test("a toast replaces an earlier one about the same subject", () => {
  say("Drugs notification set", { subject: "drugs" });
  say("Energy notification set", { subject: "energy" });
  say("Drugs notification cancelled!", { subject: "drugs" });
  expect(shown()).toEqual(["Energy notification set", "Drugs notification cancelled!"]);
});

test("a toast that appears while the app is hidden stays until the user has returned", () => {
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  say("The chain is about to end");
  later(60_000);
  expect(shown()).toHaveLength(1);
  hidden.mockReturnValue(false);
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  later(2900);
  expect(shown()).toHaveLength(1);
  later(400);
  expect(shown()).toHaveLength(0);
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
  say("Hidden", { action: { text: "Undo", run: () => undefined } });
  const inReach = screen.getAllByRole("button").map(({ textContent }) => textContent);
  cleanup();
  app.remove();
  expect(inReach).toEqual(["Undo"]);
});
