import { useEffect, useReducer, useRef } from "react";
import { layoutPartSelector } from "../../utils/layout_parts.ts";
import { letGoOf, takeInHand } from "../../utils/newcomers.ts";

/** So long after its last step a list has stopped rolling. */
const restMs = 100;

/**
 * The value as it was when the player took this list in hand: what they aim at stays where it is while a finger is down
 * or the list rolls.
 */
export function useAsInHand<T>(list: HTMLElement, value: T): T {
  const isInHand = useRef(false);
  const held = useRef(value);
  const [, drawAnew] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    let isDown = false;
    let rest = 0;
    const hold = () => {
      isInHand.current = true;
      takeInHand(list);
    };
    const take = ({ target }: Event) => {
      // A sheet may stand in the list's page: what it changes follows the finger.
      if (target instanceof Element && target.closest(layoutPartSelector("sheet"))) return;
      window.clearTimeout(rest);
      hold();
      isDown = true;
    };
    const letGo = () => {
      letGoOf(list);
      isInHand.current = false;
      drawAnew();
    };
    const roll = () => {
      window.clearTimeout(rest);
      if (isInHand.current && !isDown) rest = window.setTimeout(letGo, restMs);
    };
    const lift = () => {
      isDown = false;
      roll();
    };
    const tap = () => {
      if (!isInHand.current || isDown) return;
      // What the tap changes shows at once. Whom it is meant for may only go after it.
      isInHand.current = false;
      window.clearTimeout(rest);
      rest = window.setTimeout(letGo);
    };
    const takeByFinger = (event: TouchEvent) => {
      take(event);
      // Only the thing itself hears of it, should it be gone from the page by then.
      const end = (late: Event) => (late as TouchEvent).touches.length === 0 && lift();
      for (const type of ["touchend", "touchcancel"]) event.target?.addEventListener(type, end, { once: true });
    };
    const isMouse = ({ pointerType, button }: PointerEvent) => pointerType === "mouse" && button <= 0;
    const turnWheel = () => {
      hold();
      roll();
    };
    const over = new AbortController();
    const { signal } = over;
    list.addEventListener("touchstart", takeByFinger, { signal, passive: true });
    list.addEventListener("pointerdown", (event) => isMouse(event) && take(event), { signal });
    for (const type of ["pointerup", "pointercancel"] as const)
      window.addEventListener(type, (event) => isMouse(event) && lift(), { signal });
    list.addEventListener("wheel", turnWheel, { signal, passive: true });
    list.addEventListener("scroll", roll, { signal, passive: true });
    list.addEventListener("click", tap, { signal });
    return () => {
      over.abort();
      window.clearTimeout(rest);
      letGoOf(list);
      isInHand.current = false;
    };
  }, [list]);
  if (!isInHand.current) held.current = value;
  return held.current;
}
