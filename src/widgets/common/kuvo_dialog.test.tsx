import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { KuvoDialog } from "./kuvo_dialog.tsx";

afterEach(cleanup);

const beside = () => {
  const place = document.querySelector(".MuiDialog-container")!;
  fireEvent.mouseDown(place);
  fireEvent.click(place);
};
const pressEscape = () => fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });

test.each([
  ["a tap outside", beside, true, 1],
  ["a tap outside", beside, false, 0],
  ["Escape", pressEscape, true, 1],
  ["Escape", pressEscape, false, 1],
])("closes on %s as set (dismissible: %s)", (_, act, dismissible, closed) => {
  const onClose = vi.fn();
  render(
    <KuvoDialog name="Dialog" onClose={onClose} dismissible={dismissible}>
      Text
    </KuvoDialog>,
  );
  act();
  expect(onClose).toHaveBeenCalledTimes(closed);
});

test.each([{ title: "Wipe the list" }, { name: "Wipe the list" }, { title: undefined, children: "Wipe the list" }])(
  "has an accessible name: %o",
  (named) => {
    render(<KuvoDialog {...named} onClose={vi.fn()} />);
    expect(screen.getByRole("dialog", { name: "Wipe the list" })).toBeTruthy();
  },
);

test("focuses the dialog's text, so that the keyboard scrolls it, unless a field in the dialog has the focus", () => {
  const focused = (content: ReactNode) => {
    render(
      <KuvoDialog name="Dialog" onClose={vi.fn()} actions={<button type="button">Close</button>}>
        {content}
      </KuvoDialog>,
    );
    const { activeElement } = document;
    cleanup();
    return activeElement;
  };
  expect(focused("Long text")?.textContent).toBe("Long text");
  // biome-ignore lint/a11y/noAutofocus: dialogs with a single field do the same
  expect(focused(<input autoFocus />)?.tagName).toBe("INPUT");
});
