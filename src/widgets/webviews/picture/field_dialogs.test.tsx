/*
 * Tests `SelectListDialog` by keyboard and click: how the focus moves, how much of a long list is
 * drawn, and which choice is sent. `openList` renders the dialog with a minimal state and returns
 * the mock that receives the indexes of the chosen options. Element heights are faked, because a
 * simulated DOM has no layout.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { ListOption } from "../../../platform/live_view_protocol.ts";
import { SelectListDialog } from "./field_dialogs.tsx";
import type { PictureState } from "./picture_state.ts";

afterEach(cleanup);

/**
 * The order matters to the tests: the disabled "Dahlia" follows the selected "Cedar", three labels
 * begin with "N", and "Elm" has index 6.
 */
const fewLabels = ["Apple", "New York", "New Zealand", "Birch", "Cedar", "Dahlia", "Elm", "Norway"];

/** Opens a list with "Cedar" selected and "Dahlia" disabled. Its height shows four options. */
function openList(several = false, labels = fewLabels) {
  const options = labels.map(
    (label): ListOption => ({ label, group: "", disabled: label === "Dahlia", selected: label === "Cedar" }),
  );
  const submitListChoice = vi.fn();
  // 176 / 44 gives the four visible options. The getters are replaced for all elements, so they
  // are restored when the test ends.
  for (const [name, height] of [
    ["clientHeight", 176],
    ["offsetHeight", 44],
  ] as const) {
    const getHeight = vi.spyOn(HTMLElement.prototype, name, "get").mockReturnValue(height);
    onTestFinished(() => getHeight.mockRestore());
  }
  const visibleSelectList = { is: "list", view: 1, list: 1, several, options, rect: new DOMRect() };
  render(<SelectListDialog state={{ visibleSelectList, submitListChoice } as unknown as PictureState} />);
  return submitListChoice;
}

// The focus starts on "Cedar", index 4. "PageUp" is expected to go back three options, one less
// than the visible four, to index 1. Pressing "n" three times passes "Norway" and "New York", then
// reaches "New Zealand". At either end the arrow keys stay where they are instead of going round.
test.each([
  ["the selected option at first", [], "Cedar"],
  ["the next option that isn't disabled", ["ArrowDown"], "Elm"],
  ["the last option", ["End", "ArrowDown"], "Norway"],
  ["the first option", ["Home", "ArrowUp"], "Apple"],
  ["an option one page up", ["PageUp"], "New York"],
  ["an option that begins with the typed text", [..."new z"], "New Zealand"],
  ["each option with the same first letter in turn", ["n", "n", "n"], "New Zealand"],
])("moves the focus in a select list by key: %s", (_, keys, focusedLabel) => {
  openList();
  // The focused element is looked up again for each key, as the one before may have moved the
  // focus.
  for (const key of keys) fireEvent.keyDown(document.activeElement!, { key });
  expect(document.activeElement?.textContent).toBe(focusedLabel);
});

test("draws only the options near the visible part of a very long list, and reaches the others by key", () => {
  const labels = Array.from({ length: 10_000 }, (_, index) => `Player ${index}`);
  // Puts "Cedar" far from both ends, so the list has to open in the middle, and "Zara" where it
  // isn't drawn near the start, the middle or the end.
  const submitListChoice = openList(false, Object.assign(labels, { 5000: "Cedar", 7777: "Zara" }));
  // The empty key moves nothing, so the first round checks the focus right after opening.
  for (const [key, label] of [
    ["", "Cedar"],
    ["End", "Player 9999"],
    ["z", "Zara"],
  ]) {
    fireEvent.keyDown(document.activeElement!, { key });
    expect(document.activeElement?.textContent).toBe(label);
  }
  expect(document.querySelectorAll("[role=option]").length).toBeLessThan(1000);
  fireEvent.click(document.activeElement!);
  // The choice is the index in the whole list, not the place among the options that are drawn.
  expect(submitListChoice).toHaveBeenCalledWith([7777]);
});

test("ignores the key that opened a select list while it is still held", () => {
  openList();
  // A browser presses the focused button unless the event is cancelled. `fireEvent` returns false for that.
  const pressKey = (repeat: boolean) => fireEvent.keyDown(document.activeElement!, { key: "Enter", repeat });
  // The repeated press is cancelled, which gives false. The next one is a new press and stays with
  // the browser, which gives true.
  expect([pressKey(true), pressKey(false)]).toEqual([false, true]);
});

test("chooses an option by Tab, which only leaves a list for several options", () => {
  const submitListChoice = openList();
  fireEvent.keyDown(screen.getByRole("option", { name: "Elm" }), { key: "Tab" });
  expect(submitListChoice).toHaveBeenCalledWith([6]);
  // Removes the first list, as otherwise two options named "Elm" would be found and `getByRole`
  // would throw.
  cleanup();
  openList(true);
  // True means that the event wasn't cancelled, so the browser can move the focus on as usual.
  expect(fireEvent.keyDown(screen.getByRole("option", { name: "Elm" }), { key: "Tab" })).toBe(true);
});
