import { ThemeProvider } from "@mui/material/styles";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { theme } from "./theme.ts";
import Toasts, { dismissPassingToasts, dismissToasts, drawToast } from "./toasts.tsx";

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
const say = (text: string, more = {}) => act(() => drawToast({ text, ...more }));
const shown = () => screen.queryAllByRole("status").map(({ textContent }) => textContent);

test("they come into a place that a screen reader knows already", () => {
  const known = document.querySelector("[aria-live=polite]");
  say("Added Ann");
  expect(known?.contains(screen.getByRole("status"))).toBe(true);
});

test("a wipe takes it away, but not a finger that was down before it came", () => {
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

test("a few messages at a time, each once; what has a button or waits for its end stays beside them", () => {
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
  act(dismissPassingToasts);
  later(300);
  expect(shown()).toEqual(["Requesting"]);
});

test("what no longer holds goes when its opposite is said", () => {
  say("Drugs notification set", { about: "drugs" });
  say("Energy notification set", { about: "energy" });
  say("Drugs notification cancelled!", { about: "drugs" });
  expect(shown()).toEqual(["Energy notification set", "Drugs notification cancelled!"]);
});

test("what comes up while nobody looks waits for the player", () => {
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

test("over a dialog they are in reach of screen readers, the app below isn't", () => {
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
