/*
 * Plays through the countdown of the dialog with fake timers and a stub page handle, and tries to
 * close the dialog in every second of it.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { PageHandleContext } from "../common/page_handle.ts";
import PrefsLocalAfterImportDialog from "./after_import_dialog.tsx";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("can't be closed before the user can have read it", () => {
  // Must come before rendering, because the dialog starts its interval as soon as it is mounted.
  vi.useFakeTimers();
  const close = vi.fn();
  render(
    <PageHandleContext.Provider value={{ id: 1, close }}>
      <PrefsLocalAfterImportDialog />
    </PageHandleContext.Provider>,
  );
  const dialog = screen.getByRole("dialog");
  const buttonTexts = [];
  // Seven rounds, not six: the button still shows 0 in the last one, and the tick to -1 at its end
  // unlocks it.
  for (let second = 0; second < 7; second++) {
    buttonTexts.push(screen.getByRole("button").textContent);
    fireEvent.keyDown(dialog, { key: "Escape" });
    fireEvent.click(screen.getByRole("button"));
    act(() => vi.advanceTimersByTime(1000));
  }
  expect(buttonTexts).toEqual([6, 5, 4, 3, 2, 1, 0].map((secondsLeft) => `Great! (${secondsLeft})`));
  expect(close).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Great!" }));
  expect(close).toHaveBeenCalledOnce();
});
