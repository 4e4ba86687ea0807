import { attributeNextFrameToUserAction, timesOfLastActionAndResult } from "./last_action.ts";
import { getLayoutPartSelector } from "./layout_parts.ts";
import { findContainingCardOrDialog, startBlockingTapsOnMovedItems } from "./moved_items.ts";
import { minNoticeMs } from "./pause.ts";

/** Maximum distance in pixels between two taps that count as taps on the same place. */
const maxSamePlaceDistance = 20;
const maxAccidentalSecondTapMs = 250;
const maxPressToClickMs = 1000;

/** Events whose default action is scrolling, which must stay possible. */
const scrollingTouchEventTypes = ["touchstart", "touchmove"];

const controlSelector = "a, button, input, label, select, summary, textarea, [role], [tabindex]";
const findControlOrEventTarget = ({ target }: Event) =>
  target instanceof Element ? (target.closest<HTMLElement>(controlSelector) ?? target) : undefined;
/**
 * Matches the buttons of dialogs and toasts, which cover other controls for a short time. A toast with buttons also counts
 * itself, as a tap beside them closes the toast.
 */
const coveringButtonSelector = ".MuiDialogActions-root *, [role=status]:has(button), [role=status] button";
const getControlName = (control: Element) => control.getAttribute("aria-label") ?? control.textContent?.trim();

/**
 * Whether a second quick tap on `secondControl` is probably intended after a tap on `firstControl`. Buttons in the
 * title bar count as intended, e.g. "back" and then the menu. The browser's title doesn't, because it lies where the
 * app shows the button that opens the browser.
 */
const isTapOnSecondControlIntended = (firstControl: Element, secondControl: Element) =>
  firstControl.contains(secondControl) ||
  (firstControl instanceof HTMLLabelElement && firstControl.control === secondControl) ||
  (secondControl.closest(getLayoutPartSelector("titleBar")) !== null &&
    !secondControl.matches(getLayoutPartSelector("browserTitle"))) ||
  // Accepts two buttons with the same name only within one dialog or card. Consecutive dialogs both have an "OK"
  // button, and neighbouring cards have the same buttons.
  (findContainingCardOrDialog(firstControl) === findContainingCardOrDialog(secondControl) &&
    firstControl.tagName === secondControl.tagName &&
    getControlName(firstControl) !== "" &&
    getControlName(firstControl) === getControlName(secondControl));

/**
 * Ignores the second of two quick taps if another control has appeared under the finger since the first. The user can't
 * have meant to tap a control that they hadn't seen yet.
 */
export function installAccidentalTapFilter() {
  let previousTap: { x: number; y: number; at: number; control: Element } | undefined;
  let isAccidental = false;
  let pressedControl: { at: number; control: Element } | undefined;

  const onPointerDown = (event: PointerEvent) => {
    const { clientX: x, clientY: y, timeStamp: at } = event;
    const controlUnderFinger = findControlOrEventTarget(event);
    // Leaves more time before a tap on such a button, as the user has to read the question first, and after one, as it may
    // have been the first tap of a slow double tap.
    const isCoveringButtonTapped = [previousTap?.control, controlUnderFinger].some((control) =>
      control?.matches(coveringButtonSelector),
    );
    const minGapMs = isCoveringButtonTapped ? minNoticeMs : maxAccidentalSecondTapMs;
    isAccidental =
      previousTap !== undefined &&
      controlUnderFinger !== undefined &&
      Math.hypot(x - previousTap.x, y - previousTap.y) <= maxSamePlaceDistance &&
      at < Math.max(previousTap.at + minGapMs, timesOfLastActionAndResult.shownAt) &&
      !isTapOnSecondControlIntended(previousTap.control, controlUnderFinger);
    if (!isAccidental) previousTap = controlUnderFinger && { x, y, at, control: controlUnderFinger };
    pressedControl = controlUnderFinger && { at, control: controlUnderFinger };
  };
  /** Whether the control under the finger changed between pressing down and the click, because of the previous tap. */
  const hasControlChanged = (click: Event) => {
    const controlUnderFinger = findControlOrEventTarget(click);
    const isClickOfPressedControl =
      pressedControl !== undefined && click.timeStamp - pressedControl.at < maxPressToClickMs;
    return (
      isClickOfPressedControl &&
      controlUnderFinger !== undefined &&
      !isTapOnSecondControlIntended(pressedControl!.control, controlUnderFinger)
    );
  };
  window.addEventListener("pointerdown", onPointerDown, { capture: true });
  startBlockingTapsOnMovedItems();
  for (const type of ["pointerup", "keydown"]) {
    window.addEventListener(type, ({ timeStamp }) => Object.assign(timesOfLastActionAndResult, { at: timeStamp }), {
      capture: true,
    });
  }

  const blockAccidentalEvent = (event: Event) => {
    const isClick = event.type === "click";
    // Whether a finger or mouse caused the event. Clicks from the keyboard have `detail` 0 and are never accidental.
    const isByPointer = !isClick || (event as MouseEvent).detail > 0;
    if (!isByPointer || !(isAccidental || (isClick && hasControlChanged(event)))) {
      // Marks changes after a click as expected, and also after `mousedown`, because some lists open before the finger
      // lifts.
      if (isClick || event.type === "mousedown") attributeNextFrameToUserAction();
      return;
    }
    event.stopPropagation();
    // Prevents the click and the focus that would follow. Scrolling stays possible.
    if (event.cancelable && !scrollingTouchEventTypes.includes(event.type)) event.preventDefault();
  };
  // Marks changes after a key press or a phone's "back" button as expected, too.
  for (const type of ["keydown", "popstate"])
    window.addEventListener(type, attributeNextFrameToUserAction, { capture: true });
  for (const type of ["pointerdown", "touchend", "mousedown", "click", ...scrollingTouchEventTypes]) {
    window.addEventListener(type, blockAccidentalEvent, {
      capture: true,
      passive: scrollingTouchEventTypes.includes(type),
    });
  }
}
