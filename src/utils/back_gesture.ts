import { isTextField } from "./text_field.ts";

/**
 * "Back" in a browser: the history button of a phone, or Escape. First it closes the topmost dialog, sheet or menu, then
 * the app decides.
 */

/** Escape then belongs to the field. */
export const isTyping = (target: EventTarget | null) => target instanceof Element && isTextField(target);

/** The topmost open dialog, sheet, menu or step of a tour. */
export function topLayer(): HTMLElement | undefined {
  const layers = document.querySelectorAll<HTMLElement>(".MuiModal-root:not(.MuiModal-hidden), .driver-popover");
  // A sheet that stands beside its page is hidden with it.
  return [...layers].findLast((layer) => layer.checkVisibility({ visibilityProperty: true }) && !isClosing(layer));
}
/** The theme marks it. */
const isClosing = (layer: HTMLElement) => getComputedStyle(layer).getPropertyValue("--closes") !== "";

/** All of them close on Escape if they may be closed at all; a layer that stays keeps "back" to itself. */
function closeTopLayer(): boolean {
  const top = topLayer();
  if (!top) return false;
  // Dialogs listen to the key's way down, tours to its way up.
  for (const way of ["keydown", "keyup"]) {
    top.dispatchEvent(new KeyboardEvent(way, { key: "Escape", bubbles: true, cancelable: true }));
  }
  return true;
}

// So many times in a row "back" stays in the app.
const mostBacks = 10;

export interface Back {
  /** What the player touched last, or went to with the keyboard. */
  place: Element | null;
  /** By Escape, which is easily pressed once more than there is something to close. */
  byKey: boolean;
}

/** `onBack` says whether the app stays; false lets the browser go back, out of the app. */
export function listenToBack(onBack: (back: Back) => boolean) {
  let place: Element | null = null;
  for (const event of ["pointerdown", "focusin"]) {
    const follow = ({ target }: Event) => {
      if (target instanceof Element) place = target;
    };
    window.addEventListener(event, follow, { capture: true });
  }
  const spare = (): number => history.state?.kuvo ?? 0;
  let leaving = false;
  // Phone browsers skip entries that a page adds without a tap, so each tap puts enough of them there for several "backs".
  const arm = () => {
    for (let at = spare() + 1; at <= mostBacks; at++) history.pushState({ kuvo: at }, "");
  };
  window.addEventListener("pointerup", arm, { capture: true });
  window.addEventListener("popstate", () => {
    if (!leaving && (closeTopLayer() || onBack({ place, byKey: false }))) {
      arm();
      return;
    }
    leaving = spare() > 0;
    if (leaving) history.go(-spare());
    else history.back();
  });
  window.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.defaultPrevented || isTyping(event.target)) return;
    const top = topLayer();
    if (!top) onBack({ place, byKey: true });
    // A dialog hears the key itself. A sheet leaves its page in use, and the player may be there.
    else if (top.matches(".MuiModal-root") && !top.contains(event.target as Node)) closeTopLayer();
  });
}
