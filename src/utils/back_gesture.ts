import { isTextField } from "./text_field.ts";

/**
 * Handles "back" in a browser: a phone's history button or gesture, or the Escape key. "Back" closes the topmost
 * dialog, sheet or menu; if none is open, the app decides.
 */

/** Whether the keyboard focus is in a text field, which then handles the Escape key itself. */
export const isTypingText = (target: EventTarget | null) => target instanceof Element && isTextField(target);

/**
 * Returns what covers the whole app, such as "Last used elsewhere", else the topmost open dialog, sheet, menu or step
 * of a tour. With `isForBrowser`, returns only what lies over the browser: in split screen, a sheet inside the app's
 * half doesn't.
 */
export function findTopDialogOrMenu({ isForBrowser = false } = {}): HTMLElement | undefined {
  const cover = document.querySelector("dialog");
  if (cover) return cover;
  const layers = document.querySelectorAll<HTMLElement>(".MuiModal-root, .driver-popover");
  return [...layers].findLast((layer) => !isDialogOrMenuClosed(layer) && !(isForBrowser && layer.closest("#app-side")));
}
/**
 * Whether a dialog or sheet is closed, which it also is while another page covers it, or playing its closing animation.
 * The theme sets `--closes` for that time.
 */
const isDialogOrMenuClosed = (layer: HTMLElement) => getComputedStyle(layer).getPropertyValue("--closes") !== "";

/** Whether the element is in the browser, and the browser is on the screen. */
const isInVisibleBrowser = (element: Element | null) => element?.closest("#browser-side")?.checkVisibility() === true;

/** Closes a dialog, sheet, menu or tour by sending the Escape key to it. Some dialogs refuse to close. */
function closeDialogOrMenu(layer: HTMLElement) {
  // Sends both key events, because dialogs close on `keydown` and tours on `keyup`.
  for (const eventType of ["keydown", "keyup"]) {
    layer.dispatchEvent(new KeyboardEvent(eventType, { key: "Escape", bubbles: true, cancelable: true }));
  }
}

const menuOrTourSelector = '.MuiPopover-root, .MuiDialog-root:has(.MuiDialog-paper[role="menu"]), .driver-popover';
/** Closes the topmost layer if it is a menu or a step of a tour, in which nothing can be typed. */
export function closeTopMenuOrTour() {
  const top = findTopDialogOrMenu();
  if (top?.matches(menuOrTourSelector)) closeDialogOrMenu(top);
}

/**
 * Number of history entries that the app adds, one for each "back" that it can handle without a tap in between. The
 * next "back" leaves the app.
 */
const spareHistoryEntryCount = 10;

export interface BackRequestDetails {
  /** The element that the user last touched or focused. */
  lastTouchedOrFocusedElement: Element | null;
  /** Whether "back" came from the Escape key, which users often press once more than needed. */
  isFromEscapeKey: boolean;
}

/**
 * Calls `onBack` for each "back" that closes no dialog. If `onBack` returns false for a phone's "back", the browser
 * leaves the app.
 */
export function startHandlingBackNavigation(onBack: (back: BackRequestDetails) => boolean) {
  let lastTouchedOrFocusedElement: Element | null = null;
  for (const eventType of ["pointerdown", "focusin"]) {
    const updateLastTouched = ({ target }: Event) => {
      if (target instanceof Element) lastTouchedOrFocusedElement = target;
    };
    window.addEventListener(eventType, updateLastTouched, { capture: true });
  }
  const countSpareEntries = (): number => history.state?.kuvo ?? 0;
  let isLeaving = false;
  // Adds history entries for several "backs" with each tap, because phone browsers skip entries that were added without
  // a tap.
  const pushSpareEntries = () => {
    for (let entry = countSpareEntries() + 1; entry <= spareHistoryEntryCount; entry++)
      history.pushState({ kuvo: entry }, "");
  };
  window.addEventListener("pointerup", pushSpareEntries, { capture: true });
  window.addEventListener("popstate", () => {
    if (!isLeaving) {
      const top = findTopDialogOrMenu({ isForBrowser: isInVisibleBrowser(lastTouchedOrFocusedElement) });
      if (top) closeDialogOrMenu(top);
      if (top || onBack({ lastTouchedOrFocusedElement, isFromEscapeKey: false })) {
        pushSpareEntries();
        return;
      }
    }
    isLeaving = countSpareEntries() > 0;
    if (isLeaving) history.go(-countSpareEntries());
    else history.back();
  });
  window.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.defaultPrevented || isTypingText(event.target)) return;
    const top = findTopDialogOrMenu({ isForBrowser: isInVisibleBrowser(event.target as Element) });
    if (!top) onBack({ lastTouchedOrFocusedElement, isFromEscapeKey: true });
    // Closes an open sheet while the focus is in the page beside the sheet. A dialog with the focus handles the key
    // itself.
    else if (top.matches(".MuiModal-root") && !top.contains(event.target as Node)) closeDialogOrMenu(top);
  });
}
