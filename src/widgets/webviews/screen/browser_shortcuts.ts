import { the } from "../../../config/registry.ts";
import { findTopDialogOrMenu, isTypingText } from "../../../utils/back_gesture.ts";
import { getShortcutKey, isAppleDevice } from "../../../utils/shortcut_keys.ts";
import { openFindBar } from "../page/find_in_page.ts";

/** The mouse's side buttons, as numbered in a MouseEvent. */
const [backMouseButton, forwardMouseButton] = [3, 4];
const sidesSelector = "#app-side, #browser-side";

/** In split screen: whether the user last pressed on the browser's side, not on the app's. */
let wasBrowserSidePressedLast = false;

/** Whether keys are meant for the browser: it covers the app, or the user last used its side of the split screen. */
export function isBrowserUsingKeyboard(): boolean {
  const browser = the("WebViewProvider");
  if (!browser.webViewSplitActive) return browser.browserShowInForeground;
  const focusedSide = document.activeElement?.closest(sidesSelector);
  return focusedSide ? focusedSide.id === "browser-side" : wasBrowserSidePressedLast;
}

/** Returns the action of a shortcut that all browsers have. Undefined: the key has another meaning. */
function findShortcutAction(event: KeyboardEvent): (() => unknown) | undefined {
  const browser = the("WebViewProvider");
  const { altKey, ctrlKey, metaKey, shiftKey } = event;
  const key = getShortcutKey(event);
  const isApple = isAppleDevice();
  const isControlPressed = !altKey && (isApple ? metaKey : ctrlKey);
  if (key === "F5" || key === "BrowserRefresh" || (isControlPressed && key === "r")) return browser.reloadFromOutside;
  if (isControlPressed && !shiftKey && key === "f")
    return () => browser.visibleWebPage && openFindBar(browser.visibleWebPage);
  // On Apple devices, Alt and an arrow key move the caret by a word.
  const [backKey, forwardKey] = isApple ? ["[", "]"] : ["ArrowLeft", "ArrowRight"];
  const isHistoryModifierPressed = isApple ? isControlPressed : altKey && !ctrlKey && !metaKey && !shiftKey;
  if (key === "BrowserBack" || (isHistoryModifierPressed && key === backKey)) return browser.tryGoBack;
  if (key === "BrowserForward" || (isHistoryModifierPressed && key === forwardKey)) return browser.tryGoForward;
  return undefined;
}

/**
 * Handles the shortcuts and mouse buttons that all browsers have. They would otherwise reload the app or go back in the
 * app. Returns a function that ends this.
 */
export function startHandlingBrowserShortcuts(): () => void {
  const browser = the("WebViewProvider");
  const stopEvent = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { target } = event;
    if (event.defaultPrevented || event.isComposing || !(target instanceof Element) || !isBrowserUsingKeyboard())
      return;
    if (event.key === "Escape") {
      // Leaves the key to the app's own text fields and menus.
      const isForWebPage =
        target.closest(".k-picture") !== null || !(isTypingText(target) || target.closest(".k-menu"));
      if (isForWebPage && !findTopDialogOrMenu({ isForBrowser: true }) && browser.closeFindBarMenuOrFullScreen())
        stopEvent(event);
      return;
    }
    const runAction = findShortcutAction(event);
    if (!runAction) return;
    stopEvent(event);
    if (!event.repeat && !findTopDialogOrMenu({ isForBrowser: true })) runAction();
  };

  const onMouseButton = (event: MouseEvent) => {
    const { button, target, type } = event;
    if (button !== backMouseButton && button !== forwardMouseButton) return;
    // Leaves the buttons to the app's side, and to dialogs, which "back" closes.
    if (!(target instanceof Element) || !target.closest("#browser-side") || findTopDialogOrMenu({ isForBrowser: true }))
      return;
    stopEvent(event);
    if (type !== "mouseup") return;
    if (button === backMouseButton) browser.tryGoBack();
    else browser.tryGoForward();
  };

  const onPointerDown = ({ target }: PointerEvent) => {
    const pressedSide = target instanceof Element && target.closest(sidesSelector);
    if (pressedSide) wasBrowserSidePressedLast = pressedSide.id === "browser-side";
  };

  const abortController = new AbortController();
  const options = { capture: true, signal: abortController.signal };
  window.addEventListener("keydown", onKeyDown, options);
  window.addEventListener("pointerdown", onPointerDown, options);
  for (const type of ["mousedown", "mouseup", "auxclick"] as const)
    window.addEventListener(type, onMouseButton, options);
  return () => abortController.abort();
}
