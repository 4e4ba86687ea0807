import { awaitPicture, lastDeed } from "./last_deed.ts";
import { layoutPartSelector } from "./layout_parts.ts";
import { holdNewcomers, thingOf } from "./newcomers.ts";

/** So far apart are the two taps of one finger at most. */
const reach = 20;
const secondTapMs = 250;
const longestTapMs = 1000;

const scrolling = ["touchstart", "touchmove"];

const controls = "a, button, input, label, select, summary, textarea, [role], [tabindex]";
const controlAt = ({ target }: Event) =>
  target instanceof Element ? (target.closest<HTMLElement>(controls) ?? target) : undefined;
const nameOf = (control: Element) => control.getAttribute("aria-label") ?? control.textContent?.trim();

/**
 * "Back" and then the menu, say: whoever taps on quickly in the bar on top means that one, too. But not the browser's
 * title, which lies where the app has the browser's button.
 */
const isAlike = (one: Element, other: Element) =>
  one.contains(other) ||
  (one instanceof HTMLLabelElement && one.control === other) ||
  (other.closest(layoutPartSelector("titleBar")) !== null && !other.matches(layoutPartSelector("browserTitle"))) ||
  // The next question has an "OK", too, and the next card the same buttons.
  (thingOf(one) === thingOf(other) &&
    one.tagName === other.tagName &&
    nameOf(one) !== "" &&
    nameOf(one) === nameOf(other));

/**
 * The second of two quick taps does nothing if something else has come under the finger since the first: the player
 * can't have meant what they hadn't seen, and it may be a switch, or the game's own page.
 */
export function ignoreHastyTaps() {
  let last: { x: number; y: number; at: number; control: Element } | undefined;
  let isHasty = false;
  let pressed: { at: number; control: Element } | undefined;

  const look = (event: PointerEvent) => {
    const { clientX: x, clientY: y, timeStamp: at } = event;
    const control = controlAt(event);
    isHasty =
      last !== undefined &&
      control !== undefined &&
      Math.hypot(x - last.x, y - last.y) <= reach &&
      at < Math.max(last.at + secondTapMs, lastDeed.shownAt) &&
      !isAlike(last.control, control);
    if (!isHasty) last = control && { x, y, at, control };
    pressed = control && { at, control };
  };
  /** What the tap before has brought came between this finger and its click. */
  const hasChanged = (click: Event) => {
    const control = controlAt(click);
    const isOwn = pressed !== undefined && click.timeStamp - pressed.at < longestTapMs;
    return isOwn && control !== undefined && !isAlike(pressed!.control, control);
  };
  window.addEventListener("pointerdown", look, { capture: true });
  holdNewcomers();
  for (const type of ["pointerup", "keydown"]) {
    window.addEventListener(type, ({ timeStamp }) => Object.assign(lastDeed, { at: timeStamp }), { capture: true });
  }

  const pass = (event: Event) => {
    const isClick = event.type === "click";
    // The keyboard's clicks have no finger before them.
    const isByFinger = !isClick || (event as MouseEvent).detail > 0;
    if (!isByFinger || !(isHasty || (isClick && hasChanged(event)))) {
      // Some lists open before the finger lifts.
      if (isClick || event.type === "mousedown") awaitPicture();
      return;
    }
    event.stopPropagation();
    // Else the finger's click and the focus would follow. It may still scroll.
    if (event.cancelable && !scrolling.includes(event.type)) event.preventDefault();
  };
  // Keys and a phone's "back" bring what the player wants as well.
  for (const type of ["keydown", "popstate"]) window.addEventListener(type, awaitPicture, { capture: true });
  for (const type of ["pointerdown", "touchend", "mousedown", "click", ...scrolling]) {
    window.addEventListener(type, pass, { capture: true, passive: scrolling.includes(type) });
  }
}
