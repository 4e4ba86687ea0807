import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { listenToBack } from "./back_gesture.ts";

test("Escape belongs to the fields that the player writes into, and to no switch or slider", () => {
  const onBack = vi.fn(() => true);
  listenToBack(onBack);
  const fields = { text: 0, search: 0, number: 0, checkbox: 1, radio: 1, range: 1 };
  render(
    <>
      <textarea aria-label="textarea" />
      {Object.keys(fields).map((type) => (
        <input key={type} type={type} aria-label={type} />
      ))}
    </>,
  );
  const goesBack = (label: string) => {
    onBack.mockClear();
    fireEvent.keyDown(screen.getByLabelText(label), { key: "Escape" });
    return onBack.mock.calls.length;
  };
  const went = Object.fromEntries(["textarea", ...Object.keys(fields)].map((label) => [label, goesBack(label)]));
  cleanup();
  expect(went).toEqual({ textarea: 0, ...fields });
});
