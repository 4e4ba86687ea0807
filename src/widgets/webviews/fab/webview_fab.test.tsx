/*
 * Renders the floating button on a simulated screen and plays three presses on it, checking the
 * saved position after each one. The presses share one `browser` object, so the third starts from
 * the place where the second left the button.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearRegistry, registerAndInitInstance } from "../../../config/registry.ts";
import { WebviewFab } from "./webview_fab.tsx";

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("drags the floating button only while the mouse button is pressed, even with fast moves", () => {
  clearRegistry();
  vi.spyOn(HTMLElement.prototype, "clientWidth", "get").mockReturnValue(412);
  vi.spyOn(HTMLElement.prototype, "clientHeight", "get").mockReturnValue(915);
  // Calls the callback as soon as `observe` runs, so `FabDragArea` gets its size of 412 by 915 on
  // mounting. Without a size it renders no button.
  const FakeResizeObserver = class {
    observe: () => void;
    constructor(changed: () => void) {
      this.observe = changed;
    }
    disconnect() {}
  };
  vi.stubGlobal("ResizeObserver", FakeResizeObserver);
  const settings = { fabEnabled: true, fabShownNow: true, fabButtonCount: 2, fabButtonActions: ["back", "forward"] };
  const browser = { ...settings, fabDirection: "center", fabSavedPositionXY: [100, 100] };
  registerAndInitInstance("WebViewProvider", browser as never);
  render(<WebviewFab />);
  const fabButton = screen.getByRole("button", { name: "Browser actions" });
  const movePointer = (buttons: number, clientX: number) =>
    fireEvent.pointerMove(fabButton, { buttons, clientX, clientY: 120 });

  fireEvent.pointerDown(fabButton, { buttons: 1, clientX: 120, clientY: 120 });
  // `buttons` is 0, which clears `down`, so even 30 pixels, well over the threshold of 10, move
  // nothing.
  movePointer(0, 135);
  movePointer(0, 150);
  fireEvent.pointerUp(fabButton);
  expect(browser.fabSavedPositionXY).toEqual([100, 100]);

  fireEvent.pointerDown(fabButton, { buttons: 1, clientX: 120, clientY: 120 });
  movePointer(1, 150);
  fireEvent.pointerUp(fabButton);
  expect(browser.fabSavedPositionXY).toEqual([130, 100]);

  // The leave event is the only movement here: 250 - 150 = 100 pixels from x = 130 gives 230,
  // below the limit of 412 - 40 = 372.
  fireEvent.pointerDown(fabButton, { buttons: 1, clientX: 150, clientY: 120 });
  fireEvent.pointerLeave(fabButton, { buttons: 1, clientX: 250, clientY: 120 });
  fireEvent.pointerUp(fabButton);
  expect(browser.fabSavedPositionXY).toEqual([230, 100]);
});
