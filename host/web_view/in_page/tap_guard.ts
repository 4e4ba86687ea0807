import type { InPage } from "../told_by_page.ts";
import type { layoutHistory, Snapshot } from "./layout_history.ts";
import type { TapTarget } from "./tap_targets.ts";
import type { Tools } from "./tools.ts";

/**
 * Lets a press through only if it hits what the player saw. The host asks before each press what lay there in the player's
 * picture; until the click the page may still put something else there.
 */
export function tapGuard(
  { tell, listen, pointAt }: Tools,
  history: ReturnType<typeof layoutHistory>,
): Pick<InPage, "findTapped"> {
  const expectedMs = 1000;
  const answerMs = 2000;
  const scrollingMs = 100;
  /** A finger that goes further, in pixels, scrolls. */
  const slop = 25;
  let scrolledAt = Number.NEGATIVE_INFINITY;
  listen("scroll", () => {
    scrolledAt = performance.now();
  });
  listen("scrollend", () => {
    scrolledAt = Number.NEGATIVE_INFINITY;
  });

  /** Returns the smallest visible target at a point of the document's own. */
  const targetAt = ({ targets }: Snapshot, x: number, y: number) => {
    const size = (one: TapTarget) => (one.right - one.left) * (one.bottom - one.top);
    return targets
      .filter((one) => !one.isCovered && x >= one.left && x <= one.right && y >= one.top && y <= one.bottom)
      .reduce<TapTarget | undefined>((best, one) => (best && size(best) <= size(one) ? best : one), undefined);
  };

  /** The labels that the last pressed button gave itself while the finger was on it, such as "Working...". */
  let answer: { element: Element; labels: string[]; at: number } | undefined;
  const isSameLabel = (one: TapTarget, other: TapTarget) => {
    // A button that shows a sign while it works, or another sign afterwards, is the same button.
    if (one.label === other.label || (one.element === other.element && (!one.label || !other.label))) return true;
    const isAnswer = answer?.element === other.element && performance.now() - answer.at < answerMs;
    return isAnswer && [one, other].every(({ label }) => answer!.labels.includes(label));
  };
  const isSame = (one: TapTarget | undefined, other: TapTarget | undefined) => {
    if (!one || !other) return one === other;
    // Many pages replace elements by equal ones.
    const isElement = one.element === other.element || !one.element.isConnected;
    const isKind = one.element.localName === other.element.localName;
    return isElement && isKind && one.row === other.row && one.price === other.price && isSameLabel(one, other);
  };

  /** Finds the target where it lies now. A page may also move the contents of a list from element to element. */
  const findMoved = (target: TapTarget, { targets }: Snapshot) => {
    const { element, label, row, price } = target;
    const classOf = (one: Element) => one.getAttribute("class");
    const equal = targets.filter(
      (one) =>
        one.label === label &&
        one.row === row &&
        one.price === price &&
        one.element.localName === element.localName &&
        classOf(one.element) === classOf(element),
    );
    const isOnlyOne = equal.length === 1 && row !== "";
    return isOnlyOne ? equal[0] : equal.find((one) => one.element === element);
  };

  let expected: { x: number; y: number; at: number; target: TapTarget | undefined }[] = [];

  interface Press {
    pointerId: number;
    isTouch: boolean;
    x: number;
    y: number;
    target: TapTarget | undefined;
    /** The target's labels until the click. */
    labels: string[];
    isMissed: boolean;
  }
  /** Presses until their click, the oldest first: on a busy page several fingers may come down before the first click. */
  let presses: Press[] = [];
  const pressAt = ({ clientX, clientY }: { clientX: number; clientY: number }) =>
    presses.findLast(({ x, y }) => Math.hypot(x - clientX, y - clientY) < slop);
  const stop = (event: Event) => {
    event.stopImmediatePropagation();
    if (event.cancelable && !/^(pointer|touchstart)/.test(event.type)) event.preventDefault();
  };
  /** Compares a press with what lies there by now. */
  const check = (press: Press, { clientX, clientY }: MouseEvent) => {
    const now = targetAt(history.lookIfChanged(), clientX, clientY);
    const { target, labels } = press;
    const hasAnswered = target && now && labels.includes(now.label);
    if (press.isMissed || isSame(hasAnswered ? { ...target, label: now.label } : target, now)) return;
    press.isMissed = true;
    tell({ is: "missed" });
  };

  listen("pointerdown", (event) => {
    if (!event.isTrusted) return;
    const { clientX: x, clientY: y, pointerId, pointerType } = event;
    const now = performance.now();
    const wish = expected.findLast((one) => now - one.at < expectedMs && Math.hypot(one.x - x, one.y - y) < 2);
    expected = expected.filter((one) => one !== wish);
    const target = wish ? wish.target : targetAt(history.lookIfChanged(), x, y);
    const labels = target ? [target.label] : [];
    const press: Press = { pointerId, isTouch: pointerType !== "mouse", x, y, target, labels, isMissed: false };
    presses = [...presses.slice(-8), press];
    check(press, event);
    if (press.isMissed) stop(event);
  });
  // What the page writes on the button at once, as an answer to the finger, makes no other button of it.
  for (const type of ["pointerdown", "touchstart"] as const) {
    const afterPage = () => {
      const press = presses.at(-1);
      const now = history.lookIfChanged().targets.find(({ element }) => element === press?.target?.element);
      if (press && now) press.labels.push(now.label);
    };
    listen(type, afterPage, false);
  }
  // The last moment before the page hears of the click: a finger's click goes to whatever lies there once it has lifted.
  listen("pointerup", (event) => {
    const press = presses.find(({ pointerId }) => pointerId === event.pointerId);
    if (press?.isTouch === false) check(press, event);
    if (press?.isMissed) stop(event);
  });
  listen("mousedown", (event) => {
    const press = event.isTrusted && pressAt(event);
    if (!press) return;
    if (press.isTouch) check(press, event);
    if (press.isMissed) stop(event);
  });
  for (const type of ["touchstart", "touchend"] as const) {
    listen(type, (event) => {
      if (event.isTrusted && pressAt(event.changedTouches[0]!)?.isMissed) stop(event);
    });
  }
  listen("mouseup", (event) => {
    if (event.isTrusted && pressAt(event)?.isMissed) stop(event);
  });
  listen("click", (event) => {
    const press = presses.find(({ pointerId }) => pointerId === (event as PointerEvent).pointerId);
    if (!event.isTrusted || !press) return;
    presses = presses.filter((one) => one !== press);
    if (press.isMissed) stop(event);
    else if (press.target) answer = { element: press.target.element, labels: press.labels, at: performance.now() };
  });
  // The finger scrolls.
  listen("pointercancel", (event) => {
    presses = presses.filter(({ pointerId }) => pointerId !== event.pointerId);
  });

  return {
    findTapped(x, y, from, to) {
      const seen = history.between(from, to).map((snapshot) => {
        const { view } = snapshot;
        return targetAt(snapshot, x / view.scale + view.x, y / view.scale + view.y);
      });
      const meant = seen.at(-1);
      const layout = history.look();
      const [left, top] = pointAt(x, y);
      const expect = (target: TapTarget | undefined, dx: number, dy: number) => {
        expected = [...expected.slice(-4), { x: left + dx, y: top + dy, at: performance.now(), target }];
        const { scale } = layout.view;
        return { dx: dx * scale, dy: dy * scale };
      };
      if (!seen.every((one) => isSame(one, meant))) return "missed";
      const here = targetAt(layout, left, top);
      if (isSame(meant, here)) return expect(here, 0, 0);
      const moved = meant && findMoved(meant, layout);
      if (!moved) return "missed";
      if (performance.now() - scrolledAt < scrollingMs) return "scrolls";
      const [dx, dy] = [moved.left - meant.left, moved.top - meant.top];
      const isVisible = left + dx >= 0 && left + dx < innerWidth && top + dy >= 0 && top + dy < innerHeight;
      return isVisible && targetAt(layout, left + dx, top + dy) === moved ? expect(moved, dx, dy) : "missed";
    },
  };
}
