/*
 * Checks which keys the browser shortcuts take and which they leave alone. Each test registers a
 * mock provider whose methods only record their names, starts the real window listeners, and sends
 * keydown events to elements of a small page. The outcome shows in two places: the recorded
 * actions, and whether the event's default was prevented.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { registerMock } from "../../../testing.ts";
import { startHandlingBrowserShortcuts } from "./browser_shortcuts.ts";

/** Starts the shortcuts beside a window with an app side and a browser side, and returns the names of their actions. */
function startWithRecordedActions(webViewSplitActive = false) {
  const actions: string[] = [];
  registerMock("WebViewProvider", {
    webViewSplitActive,
    browserShowInForeground: true,
    visibleWebPage: { tabOnlyActions: { openFindBar: () => void actions.push("find") } } as never,
    reloadFromOutside: () => void actions.push("reload"),
    // push returns the new length, so these mocks report true, as if the browser had handled the
    // request.
    tryGoBack: () => actions.push("back") > 0,
    tryGoForward: () => actions.push("forward") > 0,
    closeFindBarMenuOrFullScreen: () => actions.push("close") > 0,
  });
  // The textarea stands inside .k-picture and so counts as part of the web page; the input beside
  // it is one of the app's own text fields, though on the browser's side.
  document.body.innerHTML = `<div id="app-side"><button></button></div>
    <div id="browser-side"><input><div class="k-picture"><textarea></textarea></div></div>`;
  // The listeners are on window, so new body content would not remove them before the next test.
  onTestFinished(startHandlingBrowserShortcuts());
  return actions;
}

/** Presses a key in an element. Returns whether the key is left to that element and the user's browser. */
const pressKey = (selector: string, key: KeyboardEventInit) => {
  const element = document.querySelector<HTMLElement>(selector)!;
  element.focus();
  // dispatchEvent returns false once a listener calls preventDefault, which needs a cancelable
  // event.
  return element.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...key }));
};

test.each([
  ["Win32", { key: "F5" }, "reload"],
  ["Win32", { key: "R", ctrlKey: true, shiftKey: true }, "reload"],
  ["Win32", { key: "а", keyCode: 70, ctrlKey: true }, "find"],
  ["Win32", { key: "ArrowLeft", altKey: true }, "back"],
  ["Win32", { key: "[", ctrlKey: true }, undefined],
  ["Win32", { key: "f", ctrlKey: true, altKey: true }, undefined],
  ["MacIntel", { key: "f", metaKey: true }, "find"],
  ["MacIntel", { key: "f", ctrlKey: true }, undefined],
  ["MacIntel", { key: "ArrowLeft", altKey: true }, undefined],
  ["MacIntel", { key: "]", metaKey: true }, "forward"],
])("on %s, treats %o as the shortcut for %s", (platform, key, expectedAction) => {
  const actions = startWithRecordedActions();
  // The platform is looked up at each key press, so it can be set after the listeners have
  // started.
  vi.stubGlobal("navigator", { platform });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(pressKey("textarea", key)).toBe(expectedAction === undefined);
  expect(actions).toEqual(expectedAction === undefined ? [] : [expectedAction]);
});

test("leaves keys to the app's side of the split screen, and Escape to text fields of the app", () => {
  const actions = startWithRecordedActions(true);
  // In split screen the side with the focus decides, although browserShowInForeground is true
  // here.
  expect(pressKey("#app-side button", { key: "F5" })).toBe(true);
  expect(pressKey("#browser-side input", { key: "Escape" })).toBe(true);
  expect(actions).toEqual([]);
  // Only Escape is left to text fields: F5 in the same input reloads the page.
  pressKey("#browser-side input", { key: "F5" });
  pressKey("textarea", { key: "Escape" });
  expect(actions).toEqual(["reload", "close"]);
});
