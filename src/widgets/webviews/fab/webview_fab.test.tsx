import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { clearRegistry, register } from "../../../config/registry.ts";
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
  const Observer = class {
    observe: () => void;
    constructor(changed: () => void) {
      this.observe = changed;
    }
    disconnect() {}
  };
  vi.stubGlobal("ResizeObserver", Observer);
  const settings = { fabEnabled: true, fabShownNow: true, fabButtonCount: 2, fabButtonActions: ["back", "forward"] };
  const browser = { ...settings, fabDirection: "center", fabSavedPositionXY: [100, 100] };
  register("WebViewProvider", browser as never);
  render(<WebviewFab />);
  const button = screen.getByRole("button", { name: "Browser actions" });
  const move = (buttons: number, clientX: number) => fireEvent.pointerMove(button, { buttons, clientX, clientY: 120 });

  fireEvent.pointerDown(button, { buttons: 1, clientX: 120, clientY: 120 });
  move(0, 135);
  move(0, 150);
  fireEvent.pointerUp(button);
  expect(browser.fabSavedPositionXY).toEqual([100, 100]);

  fireEvent.pointerDown(button, { buttons: 1, clientX: 120, clientY: 120 });
  move(1, 150);
  fireEvent.pointerUp(button);
  expect(browser.fabSavedPositionXY).toEqual([130, 100]);

  fireEvent.pointerDown(button, { buttons: 1, clientX: 150, clientY: 120 });
  fireEvent.pointerLeave(button, { buttons: 1, clientX: 250, clientY: 120 });
  fireEvent.pointerUp(button);
  expect(browser.fabSavedPositionXY).toEqual([230, 100]);
});
