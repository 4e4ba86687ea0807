/*
 * Checks through an `IconButton` that a press ends in either a tap or a long press, never both.
 */
import { createEvent, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { IconButton } from "./icon_button.tsx";

test("measures a long press by the event times, also on a busy device; the menu key and Shift+F10 count as long presses", () => {
  const [onTap, onLongPress] = [vi.fn(), vi.fn()];
  render(<IconButton icon="" label="Lock" onTap={onTap} onLongPress={onLongPress} />);
  const target = screen.getByRole("button");
  const touchButton = (ms: number) => {
    fireEvent.pointerDown(target);
    const up = createEvent.pointerUp(target);
    // No real time passes between the events, so the 500 ms timer can't fire; 700 ms must be
    // recognized from the time stamps on release.
    Object.defineProperty(up, "timeStamp", { value: performance.now() + ms });
    fireEvent(target, up);
    fireEvent.click(target);
  };
  touchButton(700);
  expect([onLongPress.mock.calls.length, onTap.mock.calls.length]).toEqual([1, 0]);
  touchButton(100);
  expect([onLongPress.mock.calls.length, onTap.mock.calls.length]).toEqual([1, 1]);
  for (const key of [{ key: "ContextMenu" }, { key: "F10", shiftKey: true }, { key: "F10" }])
    fireEvent.keyDown(target, key);
  // The menu key and Shift+F10 raise the count from 1 to 3; F10 alone adds nothing.
  expect([onLongPress.mock.calls.length, onTap.mock.calls.length]).toEqual([3, 1]);
});
