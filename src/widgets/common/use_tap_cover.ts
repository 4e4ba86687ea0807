import { useLayoutEffect } from "react";

/** A second tap so soon after the first is habit: nobody has seen yet what came to light there. */
const habitMs = 350;
const reach = 24;

/** What a tap closes covers the tap's place for a moment longer: a tap too many else presses what lay behind. */
export function useTapCover() {
  useLayoutEffect(() => {
    let last: PointerEvent | undefined;
    const follow = (event: PointerEvent) => {
      last = event;
    };
    window.addEventListener("pointerup", follow, { capture: true });
    return () => {
      window.removeEventListener("pointerup", follow, { capture: true });
      if (last) cover(last);
    };
  }, []);
}

function cover({ clientX, clientY, timeStamp }: PointerEvent) {
  const left = timeStamp + habitMs - performance.now();
  if (left <= 0) return;
  const element = document.createElement("div");
  const [x, y, size] = [clientX - reach, clientY - reach, 2 * reach].map((length) => `${length}px`);
  element.style.cssText = `position: fixed; left: ${x}; top: ${y}; width: ${size}; height: ${size}; z-index: 9999`;
  document.body.append(element);
  setTimeout(() => element.remove(), left);
}
