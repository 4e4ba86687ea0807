/*
 * Dispatches cancelable mouse events and reads from the result whether the handler on `window`
 * prevented them.
 */
import { expect, test } from "vitest";
import { preventMiddleClickPasteElsewhere } from "./middle_click_paste.ts";

test("lets a middle click paste only into the clicked field, and open a link", () => {
  preventMiddleClickPasteElsewhere();
  document.body.innerHTML = "<button></button><textarea></textarea><a href='/'><b></b></a>";
  // `dispatchEvent` returns false once a handler has called `preventDefault`.
  const isLeftToBrowser = (selector: string, type: string, button = 1) =>
    document.querySelector(selector)!.dispatchEvent(new MouseEvent(type, { button, bubbles: true, cancelable: true }));
  for (const type of ["mouseup", "auxclick"]) {
    // The `b` inside the link shows that ancestors of the target count too.
    expect(["button", "textarea", "b"].map((selector) => isLeftToBrowser(selector, type))).toEqual([false, true, true]);
    expect(isLeftToBrowser("button", type, 2)).toBe(true);
  }
});
