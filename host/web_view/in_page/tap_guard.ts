import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { TimeSpan } from "../sent_pictures.ts";
import type { createLayoutHistory, LayoutSnapshot } from "./layout_history.ts";
import type { VisibleTapTarget } from "./tap_targets.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Drops presses that would hit another element than the user saw. Before each press, the host calls
 * `findPressedElementMovement` to find the element that the user's picture showed at that point. After that check, the
 * page may still put another element there, so each press is checked again until its click.
 */
export function installWrongElementTapGuard(
  { sendMessage, listen, toDocumentPoint, unclobber, getActiveElement, isEditable }: HostPageScriptHelpers,
  layoutHistory: ReturnType<typeof createLayoutHistory>,
  acceptNextPress: () => void,
): Pick<
  PageFunctionsCalledByHost,
  "findPressedElementMovement" | "acceptPressOnEqualElement" | "leaveFieldAfterDroppedPress"
> {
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
  /**
   * Returns whether one target contains the other and neither has a different text. While the mouse is on a list entry
   * whose cursor then is a hand, the entry becomes the target in place of the text in it.
   */
  const isNestedWithoutOtherText = (one: VisibleTapTarget, other: VisibleTapTarget) => {
    const [text, otherText] = [one, other].map(({ label, distinctiveListEntryText }) =>
      [label, distinctiveListEntryText].filter(Boolean).join(" in "),
    );
    return (
      (!text || !otherText || text === otherText) &&
      (unclobber(one.element).contains(other.element) || unclobber(other.element).contains(one.element))
    );
  };
  /** Returns whether two targets, found at different times, mean the same to the user. */
  const isSameTarget = (one: VisibleTapTarget | undefined, other: VisibleTapTarget | undefined) => {
    if (!one || !other) return one === other;
    if (one.price !== other.price) return false;
    // Ignores that the element is another one if the old one was removed, as many pages replace elements by equal new
    // ones.
    const isSameElement = one.element === other.element || !one.element.isConnected;
    const isSameTag = one.element.localName === other.element.localName;
    const hasSameTexts = one.distinctiveListEntryText === other.distinctiveListEntryText && isSameLabel(one, other);
    return (isSameElement && isSameTag && hasSameTexts) || isNestedWithoutOtherText(one, other);
  };

  /** Returns everything by which the user recognises a target, as text. */
  const describeTarget = ({ element, label, distinctiveListEntryText, price }: VisibleTapTarget) =>
    JSON.stringify([
      element.localName,
      unclobber(element).getAttribute("class"),
      label,
      distinctiveListEntryText,
      price,
    ]);
  /**
   * Finds the current position of a target. Some pages reuse a list's elements for other entries, so an entry's text
   * counts more than its element.
   */
  const findMovedTarget = (target: VisibleTapTarget, { targets }: LayoutSnapshot) => {
    const { element, distinctiveListEntryText } = target;
    const description = describeTarget(target);
    const equalTargets = targets.filter((one) => describeTarget(one) === description);
    const isUniqueInList = equalTargets.length === 1 && distinctiveListEntryText !== "";
    return isUniqueInList ? equalTargets[0] : equalTargets.find((one) => one.element === element);
  };

  /** When an element last got the focus, in epoch milliseconds. */
  let focusedAt = 0;
  listen("focusin", () => {
    focusedAt = Date.now();
  });
  /** Returns the focused field, or the frame that contains it. */
  const getFocusedFieldOrFrame = () => {
    const element = getActiveElement();
    return isEditable(element) || element instanceof HTMLIFrameElement ? element : null;
  };
  /**
   * The field from which the last press takes the focus. Null if the user pressed that field itself, or hadn't seen yet
   * that it has the focus: the first press of a double press may have opened it.
   */
  let fieldToLeave: HTMLElement | null = null;
  const leaveFieldAfterDroppedPress = () => {
    if (!fieldToLeave || fieldToLeave !== getActiveElement()) return;
    unclobber(fieldToLeave).blur();
    // Text from a phone's keyboard would otherwise still go where the caret was. Editors keep their selection, as their
    // buttons, such as "Bold", need it.
    if (!unclobber(fieldToLeave).isContentEditable) unclobber(document).getSelection()?.removeAllRanges();
  };

  /** Presses that the host has checked and sends next. */
  let expectedPresses: { x: number; y: number; at: number; target: VisibleTapTarget | undefined }[] = [];
  /** Accepts a press on this target. Returns its position relative to the user's finger. */
  const expectPress = (x: number, y: number, target: VisibleTapTarget | undefined, dx = 0, dy = 0) => {
    acceptNextPress();
    expectedPresses = [...expectedPresses.slice(-4), { x: x + dx, y: y + dy, at: performance.now(), target }];
    const { scale } = window.visualViewport!;
    return { dx: dx * scale, dy: dy * scale, ...(target ? { elementDescription: describeTarget(target) } : {}) };
  };

  interface Press {
    pointerId: number;
    isTouch: boolean;
    x: number;
    y: number;
    target: VisibleTapTarget | undefined;
    /** Label of the target, followed by labels that it got while the finger was on it. */
    labels: string[];
    /** Whether another target has appeared under the finger. The web page gets no further event of this press. */
    isMissed: boolean;
    /**
     * Whether the target of a mouse has changed while the button was down. The web page gets no click, but notices that
     * the button was released, e.g. to end a drag.
     */
    hasLostClick: boolean;
  }
  /** Presses that still wait for their click, oldest first. On a busy page there may be several. */
  let presses: Press[] = [];
  const findPressAt = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    presses.findLast(({ x, y }) => Math.hypot(x - clientX, y - clientY) < maxPressDistance);
  const suppress = (event: Event) => {
    event.stopImmediatePropagation();
    if (event.cancelable && !/^(pointer|touchstart)/.test(event.type)) event.preventDefault();
    if (/^(mousedown|touchend)$/.test(event.type)) leaveFieldAfterDroppedPress();
  };
  /** Returns whether a target means something else than the pressed one, and reports the press as missed then. */
  const checkAndReportMiss = ({ target, labels }: Press, currentTarget: VisibleTapTarget | undefined): boolean => {
    const hasFeedbackLabel = target && currentTarget && labels.includes(currentTarget.label);
    const pressedTarget = hasFeedbackLabel ? { ...target, label: currentTarget.label } : target;
    const isMissed = !isSameTarget(pressedTarget, currentTarget);
    if (isMissed) sendMessage({ is: "missed" });
    return isMissed;
  };
  const findCurrentTargetAt = (x: number, y: number) => findTargetAt(layoutHistory.getCurrentSnapshot(), x, y);

  listen("pointerdown", (event) => {
    if (!event.isTrusted) return;
    const { clientX: x, clientY: y, pointerId, pointerType, timeStamp } = event;
    // Uses the time of the input itself, as a busy page may receive the event much later.
    const expectedPress = expectedPresses.findLast(
      (one) => timeStamp - one.at < maxExpectedPressAgeMs && Math.hypot(one.x - x, one.y - y) < 2,
    );
    expectedPresses = expectedPresses.filter((one) => one !== expectedPress);
    if (!expectedPress) fieldToLeave = getFocusedFieldOrFrame();
    const currentTarget = findCurrentTargetAt(x, y);
    const target = expectedPress ? expectedPress.target : currentTarget;
    const labels = target ? [target.label] : [];
    const isTouch = pointerType !== "mouse";
    const press: Press = { pointerId, isTouch, x, y, target, labels, isMissed: false, hasLostClick: false };
    // Replaces an earlier press of the same pointer, as a right click or a drag ends without a click.
    presses = [...presses.filter((one) => one.pointerId !== pointerId).slice(-8), press];
    press.isMissed = checkAndReportMiss(press, currentTarget);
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
    if (press?.isMissed) suppress(event);
    if (!press || press.isMissed || press.isTouch) return;
    // Ignores other elements, as a mouse only clicks the element on which it was pressed. After a drag, the element at
    // the pointer is often another one.
    const releaseTarget = findCurrentTargetAt(event.clientX, event.clientY);
    if (releaseTarget?.element === press.target?.element) press.hasLostClick = checkAndReportMiss(press, releaseTarget);
  });
  listen("mousedown", (event) => {
    const press = event.isTrusted && findPressAt(event);
    if (!press) return;
    // Checks the touched point, as the engine moves the click of a finger to a small button beside it.
    if (press.isTouch && !press.isMissed)
      press.isMissed = checkAndReportMiss(press, findCurrentTargetAt(press.x, press.y));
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
    if (press.isMissed || press.hasLostClick) suppress(event);
    else if (press.target)
      pressFeedback = { element: press.target.element, labels: press.labels, at: performance.now() };
  });
  // The finger has begun to scroll, so no click follows.
  listen("pointercancel", (event) => {
    presses = presses.filter(({ pointerId }) => pointerId !== event.pointerId);
  });

  return {
    leaveFieldAfterDroppedPress,
    findPressedElementMovement(x, y, timeSpans) {
      // Updates the layout history before searching it, as the user's picture may already show an unnoticed change.
      const currentLayout = layoutHistory.takeSnapshot();
      const findSeenTarget = (snapshot: LayoutSnapshot) => {
        const { visibleArea } = snapshot;
        return findTargetAt(snapshot, x / visibleArea.scale + visibleArea.x, y / visibleArea.scale + visibleArea.y);
      };
      const [documentX, documentY] = toDocumentPoint(x, y);
      const currentTarget = findTargetAt(currentLayout, documentX, documentY);
      const isCurrentTarget = (target: VisibleTapTarget | undefined) => isSameTarget(target, currentTarget);
      // When in doubt, a press counts, as in any browser: one of the pictures may have shown the current target.
      const mayHaveShownCurrentTarget = (timeSpan: TimeSpan) =>
        layoutHistory.getPossibleSnapshots(timeSpan).map(findSeenTarget).some(isCurrentTarget) &&
        layoutHistory.getSureSnapshots(timeSpan).map(findSeenTarget).every(isCurrentTarget);
      fieldToLeave = timeSpans.every(({ from }) => focusedAt < from) ? getFocusedFieldOrFrame() : null;
      if (timeSpans.some(mayHaveShownCurrentTarget)) {
        if (fieldToLeave?.contains(unclobber(document).elementFromPoint(documentX, documentY))) fieldToLeave = null;
        return expectPress(documentX, documentY, currentTarget);
      }
      const possibleTargets = timeSpans.flatMap(layoutHistory.getPossibleSnapshots).map(findSeenTarget);
      const seenTarget = possibleTargets.at(-1);
      const isSeenTargetCertain = possibleTargets.every((target) => isSameTarget(target, seenTarget));
      const movedTarget = seenTarget && isSeenTargetCertain && findMovedTarget(seenTarget, currentLayout);
      if (!movedTarget) return "missed";
      if (performance.now() - lastScrollEventAt < maxScrollEventPauseMs) return "scrolls";
      const [dx, dy] = [movedTarget.left - seenTarget.left, movedTarget.top - seenTarget.top];
      const isVisible =
        documentX + dx >= 0 && documentX + dx < innerWidth && documentY + dy >= 0 && documentY + dy < innerHeight;
      const isReachable = isVisible && findTargetAt(currentLayout, documentX + dx, documentY + dy) === movedTarget;
      return isReachable ? expectPress(documentX, documentY, movedTarget, dx, dy) : "missed";
    },
    acceptPressOnEqualElement(x, y, elementDescription) {
      const [documentX, documentY] = toDocumentPoint(x, y);
      const target = findTargetAt(layoutHistory.takeSnapshot(), documentX, documentY);
      if (!target || describeTarget(target) !== elementDescription) return "missed";
      return expectPress(documentX, documentY, target);
    },
  };
}
