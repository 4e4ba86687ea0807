import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { installAccidentalTapFilter } from "./accidental_taps.ts";

test("leaves more time between two taps if the first one was on a toast with a button, or on a dialog's button", async () => {
  document.body.innerHTML = `<p role="status">Warning <button>Close</button></p><p role="status">Text</p>
    <p class="MuiDialogActions-root"><button>OK</button></p><button>Card</button><button>Fly</button>`;
  const controls = [...document.querySelectorAll<HTMLElement>("button, [role]")];
  const flyButton = controls.pop()!;
  const onFly = vi.fn();
  flyButton.addEventListener("click", onFly);
  installAccidentalTapFilter();
  let timeStamp = 1e6;
  vi.spyOn(Event.prototype, "timeStamp", "get").mockImplementation(() => timeStamp);
  const tap = async (button: HTMLElement, afterMs: number) => {
    timeStamp += afterMs;
    fireEvent.pointerDown(button, { clientX: 50, clientY: 50 });
    fireEvent.click(button, { detail: 1 });
    // The filter ignores taps until the result of the last one is on the screen.
    await new Promise((done) => requestAnimationFrame(() => setTimeout(done, 10)));
  };
  const canTapAfter = async (control: HTMLElement, ms: number) => {
    onFly.mockClear();
    await tap(control, 2000);
    await tap(flyButton, ms);
    return onFly.mock.calls.length > 0;
  };
  const results: Record<string, boolean[]> = {};
  for (const control of controls)
    results[control.textContent] = [await canTapAfter(control, 400), await canTapAfter(control, 600)];
  expect(results).toEqual({
    "Warning Close": [false, true],
    Close: [false, true],
    Text: [true, true],
    OK: [false, true],
    Card: [true, true],
  });
});
