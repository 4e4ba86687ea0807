import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { installAccidentalTapFilter } from "./accidental_taps.ts";

test("leaves more time between two taps if the first one was on a button of a toast or dialog", async () => {
  document.body.innerHTML = `<p role="status"><button>Close</button></p>
    <p class="MuiDialogActions-root"><button>OK</button></p><button>Card</button><button>Fly</button>`;
  const buttons = [...document.querySelectorAll("button")];
  const flyButton = buttons.pop()!;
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
  const canTapAfter = async (coveringButton: HTMLElement, ms: number) => {
    onFly.mockClear();
    await tap(coveringButton, 2000);
    await tap(flyButton, ms);
    return onFly.mock.calls.length > 0;
  };
  for (const button of buttons)
    expect([button.textContent, await canTapAfter(button, 400), await canTapAfter(button, 600)]).toEqual([
      button.textContent,
      button.textContent === "Card",
      true,
    ]);
});
