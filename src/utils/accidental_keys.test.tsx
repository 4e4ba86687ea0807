import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { installAccidentalKeyFilter } from "./accidental_keys.ts";

test("ignores what the user types on after their field has closed, until they pause or move the focus", () => {
  document.body.innerHTML = `<input><button></button><div class="k-picture"><textarea></textarea></div>`;
  installAccidentalKeyFilter();
  const [field, button, webPage] = ["input", "button", "textarea"].map((one) => document.querySelector(one)!);
  let timeStamp = 0;
  vi.spyOn(Event.prototype, "timeStamp", "get").mockImplementation(() => timeStamp);
  /** Presses a key after some ms, and returns whether it has any effect. */
  const press = (element: Element | undefined, key: string, afterMs = 100) => {
    timeStamp += afterMs;
    return fireEvent.keyDown(element!, { key });
  };
  expect([press(webPage, "a"), press(button, " ")]).toEqual([true, true]);
  expect([press(field, "a"), press(field, "Enter")]).toEqual([true, true]);
  expect([press(button, "b"), press(webPage, "c", 900), press(button, " ", 900)]).toEqual([false, false, false]);
  expect([press(button, " ", 200), press(webPage, "d")]).toEqual([true, true]);

  for (const moveFocus of [() => press(button, "Tab"), () => fireEvent.pointerDown(button!)]) {
    press(field, "Enter");
    moveFocus();
    expect(press(button, " ")).toBe(true);
  }
});
