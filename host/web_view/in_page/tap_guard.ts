import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { createLayoutHistory, LayoutSnapshot } from "./layout_history.ts";
import type { VisibleTapTarget } from "./tap_targets.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Drops presses that would hit another element than the user saw. Before each press, the host calls
 * `findPressedElementShift` to find the element that the user's picture showed at that point. After that check, the
 * page may still put another element there, so each press is checked again until its click.
 */
export function installWrongElementTapGuard(
  { sendMessage, listen, toDocumentPoint, unclobber }: HostPageScriptHelpers,
  layoutHistory: ReturnType<typeof createLayoutHistory>,
): Pick<PageFunctionsCalledByHost, "findPressedElementShift"> {
  const maxExpectedPressAgeMs = 1000;
  const maxPressFeedbackAgeMs = 2000;
  const maxScrollEventPauseMs = 100;
  /** Maximum distance in pixels between the events of one press. */
  const maxPressDistance = 25;
  let lastScrollEventAt = Number.NEGATIVE_INFINITY;
  listen("scroll", () => {
    lastScrollEventAt = performance.now();
  });
  listen("scrollend", () => {
    lastScrollEventAt = Number.NEGATIVE_INFINITY;
  });

  /** Returns the smallest visible target at a point, in the document's coordinates. */
  const findTargetAt = ({ targets }: LayoutSnapshot, x: number, y: number) => {
    const getArea = (target: VisibleTapTarget) => (target.right - target.left) * (target.bottom - target.top);
    return targets
      .filter((one) => !one.isCovered && x >= one.left && x <= one.right && y >= one.top && y <= one.bottom)
      .reduce<VisibleTapTarget | undefined>(
        (best, one) => (best && getArea(best) <= getArea(one) ? best : one),
        undefined,
      );
  };

  /** Labels that the last pressed button had while the finger was on it, such as "Working...". */
  let pressFeedback: { element: Element; labels: string[]; at: number } | undefined;
  const isSameLabel = (one: VisibleTapTarget, other: VisibleTapTarget) => {
    // A button may replace its label by an icon while it works.
    if (one.label === other.label || (one.element === other.element && (!one.label || !other.label))) return true;
    const isFeedback =
      pressFeedback?.element === other.element && performance.now() - pressFeedback.at < maxPressFeedbackAgeMs;
    return isFeedback && [one, other].every(({ label }) => pressFeedback!.labels.includes(label));
  };
  /** Returns whether two targets, found at different times, mean the same to the user. */
  const isSameTarget = (one: VisibleTapTarget | undefined, other: VisibleTapTarget | undefined) => {
    if (!one || !other) return one === other;
    // Ignores that the element is another one if the old one was removed, as many pages replace elements by equal new
    // ones.
    const isSameElement = one.element === other.element || !one.element.isConnected;
    const isSameTag = one.element.localName === other.element.localName;
    return (
      isSameElement &&
      isSameTag &&
      one.distinctiveListEntryText === other.distinctiveListEntryText &&
      one.price === other.price &&
      isSameLabel(one, other)
    );
  };

  /** Finds the current position of a target. A page may also move the contents of a list from element to element. */
  const findMovedTarget = (target: VisibleTapTarget, { targets }: LayoutSnapshot) => {
    const { element, label, distinctiveListEntryText, price } = target;
    const getClass = (one: Element) => unclobber(one).getAttribute("class");
    const equalTargets = targets.filter(
      (one) =>
        one.label === label &&
        one.distinctiveListEntryText === distinctiveListEntryText &&
        one.price === price &&
        one.element.localName === element.localName &&
        getClass(one.element) === getClass(element),
    );
    const isUniqueInList = equalTargets.length === 1 && distinctiveListEntryText !== "";
    return isUniqueInList ? equalTargets[0] : equalTargets.find((one) => one.element === element);
  };

  /** Presses that the host has checked and sends next. */
  let expectedPresses: { x: number; y: number; at: number; target: VisibleTapTarget | undefined }[] = [];

  interface Press {
    pointerId: number;
    isTouch: boolean;
    x: number;
    y: number;
    target: VisibleTapTarget | undefined;
    /** Label of the target, followed by labels that it got while the finger was on it. */
    labels: string[];
    /** Whether another target has appeared at the press's position. The web page then gets no click. */
    isMissed: boolean;
  }
  /** Presses that still wait for their click, oldest first. On a busy page there may be several. */
  let presses: Press[] = [];
  const findPressAt = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    presses.findLast(({ x, y }) => Math.hypot(x - clientX, y - clientY) < maxPressDistance);
  const suppress = (event: Event) => {
    event.stopImmediatePropagation();
    if (event.cancelable && !/^(pointer|touchstart)/.test(event.type)) event.preventDefault();
  };
  /** Marks the press as missed if another target is at its position now. */
  const checkPress = (press: Press, { clientX, clientY }: MouseEvent) => {
    const currentTarget = findTargetAt(layoutHistory.getCurrentSnapshot(), clientX, clientY);
    const { target, labels } = press;
    const hasFeedbackLabel = target && currentTarget && labels.includes(currentTarget.label);
    const pressedTarget = hasFeedbackLabel ? { ...target, label: currentTarget.label } : target;
    if (press.isMissed || isSameTarget(pressedTarget, currentTarget)) return;
    press.isMissed = true;
    sendMessage({ is: "missed" });
  };

  listen("pointerdown", (event) => {
    if (!event.isTrusted) return;
    const { clientX: x, clientY: y, pointerId, pointerType } = event;
    const now = performance.now();
    const expectedPress = expectedPresses.findLast(
      (one) => now - one.at < maxExpectedPressAgeMs && Math.hypot(one.x - x, one.y - y) < 2,
    );
    expectedPresses = expectedPresses.filter((one) => one !== expectedPress);
    const target = expectedPress ? expectedPress.target : findTargetAt(layoutHistory.getCurrentSnapshot(), x, y);
    const labels = target ? [target.label] : [];
    const press: Press = { pointerId, isTouch: pointerType !== "mouse", x, y, target, labels, isMissed: false };
    presses = [...presses.slice(-8), press];
    checkPress(press, event);
    if (press.isMissed) suppress(event);
  });
  // Remembers a label that the web page's listeners set on the button as soon as it is pressed, such as "Working...".
  for (const type of ["pointerdown", "touchstart"] as const) {
    const rememberLabel = () => {
      const press = presses.at(-1);
      const { targets } = layoutHistory.getCurrentSnapshot();
      const currentTarget = targets.find(({ element }) => element === press?.target?.element);
      if (press && currentTarget) press.labels.push(currentTarget.label);
    };
    listen(type, rememberLabel, false);
  }
  // Checks each press again right before its click: that of a mouse at "pointerup", that of a finger at "mousedown",
  // which follows after the finger was lifted.
  listen("pointerup", (event) => {
    const press = presses.find(({ pointerId }) => pointerId === event.pointerId);
    if (press?.isTouch === false) checkPress(press, event);
    if (press?.isMissed) suppress(event);
  });
  listen("mousedown", (event) => {
    const press = event.isTrusted && findPressAt(event);
    if (!press) return;
    if (press.isTouch) checkPress(press, event);
    if (press.isMissed) suppress(event);
  });
  for (const type of ["touchstart", "touchend"] as const) {
    listen(type, (event) => {
      if (event.isTrusted && findPressAt(event.changedTouches[0]!)?.isMissed) suppress(event);
    });
  }
  listen("mouseup", (event) => {
    if (event.isTrusted && findPressAt(event)?.isMissed) suppress(event);
  });
  listen("click", (event) => {
    const press = presses.find(({ pointerId }) => pointerId === (event as PointerEvent).pointerId);
    if (!event.isTrusted || !press) return;
    presses = presses.filter((one) => one !== press);
    if (press.isMissed) suppress(event);
    else if (press.target)
      pressFeedback = { element: press.target.element, labels: press.labels, at: performance.now() };
  });
  // The finger has begun to scroll, so no click follows.
  listen("pointercancel", (event) => {
    presses = presses.filter(({ pointerId }) => pointerId !== event.pointerId);
  });

  return {
    findPressedElementShift(x, y, from, to) {
      // Updates the layout history before searching it, as the user's picture may already show an unnoticed change.
      const currentLayout = layoutHistory.takeSnapshot();
      const seenTargets = layoutHistory.getSnapshotsBetween(from, to).map((snapshot) => {
        const { visibleArea } = snapshot;
        return findTargetAt(snapshot, x / visibleArea.scale + visibleArea.x, y / visibleArea.scale + visibleArea.y);
      });
      const seenTarget = seenTargets.at(-1);
      const [documentX, documentY] = toDocumentPoint(x, y);
      const storeExpectedPress = (target: VisibleTapTarget | undefined, dx: number, dy: number) => {
        const press = { x: documentX + dx, y: documentY + dy, at: performance.now(), target };
        expectedPresses = [...expectedPresses.slice(-4), press];
        const { scale } = currentLayout.visibleArea;
        return { dx: dx * scale, dy: dy * scale };
      };
      if (!seenTargets.every((target) => isSameTarget(target, seenTarget))) return "missed";
      const currentTarget = findTargetAt(currentLayout, documentX, documentY);
      if (isSameTarget(seenTarget, currentTarget)) return storeExpectedPress(currentTarget, 0, 0);
      const movedTarget = seenTarget && findMovedTarget(seenTarget, currentLayout);
      if (!movedTarget) return "missed";
      if (performance.now() - lastScrollEventAt < maxScrollEventPauseMs) return "scrolls";
      const [dx, dy] = [movedTarget.left - seenTarget.left, movedTarget.top - seenTarget.top];
      const isVisible =
        documentX + dx >= 0 && documentX + dx < innerWidth && documentY + dy >= 0 && documentY + dy < innerHeight;
      const isReachable = isVisible && findTargetAt(currentLayout, documentX + dx, documentY + dy) === movedTarget;
      return isReachable ? storeExpectedPress(movedTarget, dx, dy) : "missed";
    },
  };
}
