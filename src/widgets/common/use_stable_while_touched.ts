import { useEffect, useReducer, useRef } from "react";
import { getLayoutPartSelector } from "../../utils/layout_parts.ts";
import { resumeTapBlockingBeforeReordering, stopBlockingTapsInList } from "../../utils/moved_items.ts";

/** A list counts as still when it hasn't scrolled for this long. */
const scrollIdleMs = 100;

/**
 * Returns the value, but holds back changes while the user touches or scrolls the list. Without this hook, items could
 * change their places under the finger just before a tap.
 */
export function useStableWhileTouched<T>(list: HTMLElement, value: T): T {
  const isTouched = useRef(false);
  const shownValue = useRef(value);
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    let isPointerDown = false;
    let idleTimer = 0;
    const markTouched = () => {
      isTouched.current = true;
      stopBlockingTapsInList(list);
    };
    const startTouch = ({ target }: Event) => {
      // Ignores touches in a sheet, so that its changes, such as another sort order, apply to the list at once.
      if (target instanceof Element && target.closest(getLayoutPartSelector("sheet"))) return;
      window.clearTimeout(idleTimer);
      markTouched();
      isPointerDown = true;
    };
    const applyHeldChanges = () => {
      resumeTapBlockingBeforeReordering(list);
      isTouched.current = false;
      rerender();
    };
    const onScroll = () => {
      window.clearTimeout(idleTimer);
      if (isTouched.current && !isPointerDown) idleTimer = window.setTimeout(applyHeldChanges, scrollIdleMs);
    };
    const endTouch = () => {
      isPointerDown = false;
      onScroll();
    };
    const onClick = () => {
      if (!isTouched.current || isPointerDown) return;
      // Applies changes made by the tap itself at once. Other waiting changes follow after the click's remaining
      // handlers, so that these still find the tapped item.
      isTouched.current = false;
      window.clearTimeout(idleTimer);
      idleTimer = window.setTimeout(applyHeldChanges);
    };
    const onTouchStart = (event: TouchEvent) => {
      startTouch(event);
      // Listens on the touched element itself: if it is removed from the document, its events no longer reach the list.
      const onTouchEnd = (endEvent: Event) => (endEvent as TouchEvent).touches.length === 0 && endTouch();
      for (const type of ["touchend", "touchcancel"]) event.target?.addEventListener(type, onTouchEnd, { once: true });
    };
    const isMouse = ({ pointerType, button }: PointerEvent) => pointerType === "mouse" && button <= 0;
    const onWheel = () => {
      markTouched();
      onScroll();
    };
    const listenerController = new AbortController();
    const { signal } = listenerController;
    list.addEventListener("touchstart", onTouchStart, { signal, passive: true });
    list.addEventListener("pointerdown", (event) => isMouse(event) && startTouch(event), { signal });
    for (const type of ["pointerup", "pointercancel"] as const)
      window.addEventListener(type, (event) => isMouse(event) && endTouch(), { signal });
    list.addEventListener("wheel", onWheel, { signal, passive: true });
    list.addEventListener("scroll", onScroll, { signal, passive: true });
    list.addEventListener("click", onClick, { signal });
    return () => {
      listenerController.abort();
      window.clearTimeout(idleTimer);
      resumeTapBlockingBeforeReordering(list);
      isTouched.current = false;
    };
  }, [list]);
  if (!isTouched.current) shownValue.current = value;
  return shownValue.current;
}
