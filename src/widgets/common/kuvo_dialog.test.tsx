/*
 * Tests how `KuvoDialog` closes, gets its accessible name and handles the focus, by rendering it
 * and acting on the DOM as a user would. `onClose` is a mock or a recorder that doesn't unmount
 * the dialog, so a test can go on using the same dialog after a close request. The focus tests
 * read `document.activeElement` while the dialog is still mounted, because unmounting it moves the
 * focus.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { dialogCloseRequests } from "../../providers/navigation.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";

afterEach(cleanup);

/**
 * Material UI takes a click as one on the backdrop only if the mouse button also went down there,
 * so the click alone would close nothing.
 */
const tapOutside = () => {
  const dialogContainer = document.querySelector(".MuiDialog-container")!;
  fireEvent.mouseDown(dialogContainer);
  fireEvent.click(dialogContainer);
};
const pressEscape = () => fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });

// The last column is the expected number of `onClose` calls. `closesOnOutsideTap` governs taps
// only: Escape closes the dialog with either setting.
test.each([
  ["a tap outside", tapOutside, true, 1],
  ["a tap outside", tapOutside, false, 0],
  ["Escape", pressEscape, true, 1],
  ["Escape", pressEscape, false, 1],
])("closes on %s as set (closesOnOutsideTap: %s)", (_, act, closesOnOutsideTap, closeCount) => {
  const onClose = vi.fn();
  render(
    <KuvoDialog name="Dialog" onClose={onClose} closesOnOutsideTap={closesOnOutsideTap}>
      Text
    </KuvoDialog>,
  );
  act();
  expect(onClose).toHaveBeenCalledTimes(closeCount);
});

test("cancels its work when the user closes it, but not when an alert does", async () => {
  const calls: string[] = [];
  render(<KuvoDialog name="Dialog" onClose={() => calls.push("close")} onCancel={() => calls.push("cancel")} />);
  dialogCloseRequests.emitInMicrotask(true);
  // The request is emitted in a microtask, so the call arrives after this test's current step.
  await vi.waitFor(() => expect(calls).toEqual(["close"]));
  pressEscape();
  // Escape adds "cancel" but no second "close": with `onCancel` given, the user's closing goes
  // there instead.
  expect(calls).toEqual(["close", "cancel"]);
});

// The name comes from the title, from `name`, or, without either, from the dialog's content.
test.each([{ title: "Wipe the list" }, { name: "Wipe the list" }, { title: undefined, children: "Wipe the list" }])(
  "has an accessible name: %o",
  (named) => {
    render(<KuvoDialog {...named} onClose={vi.fn()} />);
    expect(screen.getByRole("dialog", { name: "Wipe the list" })).toBeTruthy();
  },
);

test("focuses the dialog's text, so that the keyboard scrolls it, unless a field in the dialog has the focus", () => {
  const getFocusedElement = (content: ReactNode) => {
    render(
      <KuvoDialog name="Dialog" onClose={vi.fn()} actions={<button type="button">Close</button>}>
        {content}
      </KuvoDialog>,
    );
    const { activeElement } = document;
    cleanup();
    return activeElement;
  };
  // The exact text shows that the focus is on the content alone. If the whole dialog had it, the
  // text would include "Close".
  expect(getFocusedElement("Long text")?.textContent).toBe("Long text");
  // biome-ignore lint/a11y/noAutofocus: dialogs with a single field do the same
  expect(getFocusedElement(<input autoFocus />)?.tagName).toBe("INPUT");
});

test("focuses the first text field of a dialog for typing, and selects a short text so that typing replaces it", () => {
  // The checkbox and the disabled input come first in the dialog, so the focus has to skip both to
  // reach the field.
  const getSelectedText = (field: ReactNode) => {
    render(
      <KuvoDialog name="Dialog" isForTyping onClose={vi.fn()}>
        <input type="checkbox" />
        <input disabled />
        {field}
      </KuvoDialog>,
    );
    const { value, selectionStart, selectionEnd } = document.activeElement as HTMLInputElement;
    cleanup();
    // For "20" the selection runs from 0 to 2 and covers all of it. For "Hits hard" start and end
    // are both 9, so the selected text is empty and the cursor stands at the end.
    return [value, value.slice(selectionStart!, selectionEnd!), selectionEnd];
  };
  expect(getSelectedText(<input defaultValue="20" />)).toEqual(["20", "20", 2]);
  expect(getSelectedText(<textarea defaultValue="Hits hard" />)).toEqual(["Hits hard", "", 9]);
});

test.each([
  ["a computer", false, "field"],
  ["a phone, whose keyboard would go on writing there", true, ""],
])("gives the focus back to a web page's field on %s", async (_, isPhone, focusedIdAfterwards) => {
  // Gives the same answer to every media query, so it must be set before the first render.
  vi.spyOn(window, "matchMedia").mockReturnValue({ matches: isPhone } as MediaQueryList);
  // Both versions have the same structure around the textarea, so React keeps that element while
  // the dialog comes and goes. A new element would have lost the focus by itself.
  const createPage = (isDialogOpen: boolean) => (
    <>
      <div className="k-picture">
        <textarea id="field" />
      </div>
      {isDialogOpen && <KuvoDialog name="Note" onClose={vi.fn()} />}
    </>
  );
  const { rerender } = render(createPage(false));
  document.getElementById("field")!.focus();
  rerender(createPage(true));
  rerender(createPage(false));
  expect(document.activeElement?.id).toBe(focusedIdAfterwards);
  vi.restoreAllMocks();
});
