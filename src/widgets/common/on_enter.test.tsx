/*
 * Checks by cancelled events which keys still have an effect after Enter in a field, on a clock
 * that the test moves itself.
 */
import { cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { createEnterHandler } from "./on_enter.ts";

afterEach(cleanup);

test("ignores what the user types on after Enter outside the app's fields, until they pause or move on", () => {
  const { container } = render(
    <>
      <input onKeyDown={createEnterHandler(() => undefined)} />
      <button type="button" />
      <div className="k-picture">
        <textarea />
      </div>
    </>,
  );
  const [field, button, webPage] = ["input", "button", "textarea"].map((one) => container.querySelector(one)!);
  let timeStamp = 0;
  vi.spyOn(Event.prototype, "timeStamp", "get").mockImplementation(() => timeStamp);
  /** Presses a key after some ms, and returns whether it has any effect. */
  const press = (element: Element | undefined, key: string, afterMs = 100) => {
    timeStamp += afterMs;
    // `fireEvent` returns false if a handler called `preventDefault`.
    return fireEvent.keyDown(element!, { key });
  };
  press(field, "Enter");
  // The gaps between keys count, not the time since Enter: the last Space comes 2,000 ms after
  // Enter but 900 ms after "B", and is still expected to be ignored.
  expect([press(button, "a"), press(button, "Shift"), press(webPage, "B", 900), press(button, " ", 900)]).toEqual([
    false,
    true,
    false,
    false,
  ]);
  expect([press(field, "c"), press(button, " ")]).toEqual([true, false]);
  expect([press(button, " ", 1000), press(webPage, "d")]).toEqual([true, true]);

  // Space follows within 200 ms of Enter here, so no pause can be what lets it through.
  for (const moveOn of [() => press(button, "Tab"), () => fireEvent.pointerDown(button!)]) {
    press(field, "Enter");
    moveOn();
    expect(press(button, " ")).toBe(true);
  }
});
