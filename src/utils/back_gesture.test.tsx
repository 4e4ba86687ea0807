import Modal from "@mui/material/Modal";
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { startHandlingBackNavigation } from "./back_gesture.ts";

const onBack = vi.fn(() => true);
beforeAll(() => startHandlingBackNavigation(onBack));
beforeEach(() => onBack.mockClear());

test("Escape goes back unless the focus is in a text field", () => {
  const textFields = { text: 0, search: 0, number: 0, checkbox: 1, radio: 1, range: 1 };
  render(
    <>
      <textarea aria-label="textarea" />
      {Object.keys(textFields).map((type) => (
        <input key={type} type={type} aria-label={type} />
      ))}
    </>,
  );
  const countBackPresses = (label: string) => {
    onBack.mockClear();
    fireEvent.keyDown(screen.getByLabelText(label), { key: "Escape" });
    return onBack.mock.calls.length;
  };
  const backCounts = Object.fromEntries(
    ["textarea", ...Object.keys(textFields)].map((label) => [label, countBackPresses(label)]),
  );
  cleanup();
  expect(backCounts).toEqual({ textarea: 0, ...textFields });
});

test("Escape closes an open sheet, also when the focus is in the list beside it", () => {
  const onClose = vi.fn();
  render(
    <>
      <button type="button">In the list</button>
      <Modal open disableEnforceFocus onClose={onClose} container={() => document.body}>
        <button type="button">In the sheet</button>
      </Modal>
    </>,
  );
  for (const name of ["In the list", "In the sheet"]) fireEvent.keyDown(screen.getByText(name), { key: "Escape" });
  cleanup();
  expect([onClose.mock.calls.length, onBack.mock.calls.length]).toEqual([2, 0]);
});

test("Escape in the browser's half of a split screen leaves the sheet in the app's half open", () => {
  const onClose = vi.fn();
  render(
    <>
      <div id="app-side">
        <button type="button">In the app</button>
        <Modal open disablePortal disableEnforceFocus onClose={onClose}>
          <p tabIndex={-1}>Filters</p>
        </Modal>
      </div>
      <div id="browser-side">
        <button type="button">In the browser</button>
      </div>
    </>,
  );
  fireEvent.keyDown(screen.getByText("In the browser"), { key: "Escape" });
  expect([onClose.mock.calls.length, onBack.mock.calls.length]).toEqual([0, 1]);
  fireEvent.keyDown(screen.getByText("In the app"), { key: "Escape" });
  expect([onClose.mock.calls.length, onBack.mock.calls.length]).toEqual([1, 1]);
  cleanup();
});
