import { createEvent, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { IconButton } from "./icon_button.tsx";

test("a press is as long as the finger was down, also when the page was too busy to notice; the menu key is one too", () => {
  const [tap, press] = [vi.fn(), vi.fn()];
  render(<IconButton path="" label="Lock" onTap={tap} onLongPress={press} />);
  const target = screen.getByRole("button");
  const touch = (ms: number) => {
    fireEvent.pointerDown(target);
    const up = createEvent.pointerUp(target);
    Object.defineProperty(up, "timeStamp", { value: performance.now() + ms });
    fireEvent(target, up);
    fireEvent.click(target);
  };
  touch(700);
  expect([press.mock.calls.length, tap.mock.calls.length]).toEqual([1, 0]);
  touch(100);
  expect([press.mock.calls.length, tap.mock.calls.length]).toEqual([1, 1]);
  for (const key of [{ key: "ContextMenu" }, { key: "F10", shiftKey: true }, { key: "F10" }])
    fireEvent.keyDown(target, key);
  expect([press.mock.calls.length, tap.mock.calls.length]).toEqual([3, 1]);
});
