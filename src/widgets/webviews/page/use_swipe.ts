import { type PointerEvent, useRef } from "react";
import { preventScrollDuringSwipe } from "../../common/use_card_swipe.ts";
import { hasBecomeLongPress, useLongPress } from "../../common/use_long_press.ts";

/** Minimum length of a swipe to the left or right. Half of it is enough for a swipe up or down. */
const minSidewaysSwipePx = 40;

/**
 * Returns event handlers that detect swipes on a bar, and long presses anywhere on it. `onSideways` gets −1 for a swipe
 * to the left and 1 for one to the right.
 */
export function useBarSwipe(
  onSideways: (direction: -1 | 1) => void,
  onUpOrDown: (() => void) | undefined,
  onLongPress?: () => void,
) {
  const pressStart = useRef<PointerEvent | null>(null);
  const hasSwiped = useRef(false);
  const longPressHandlers = useLongPress(onLongPress);
  return {
    ...longPressHandlers,
    style: { touchAction: "none" as const },
    onPointerDown(event: PointerEvent) {
      longPressHandlers.onPointerDown?.(event);
      pressStart.current = event;
      hasSwiped.current = false;
      preventScrollDuringSwipe(event, true);
    },
    onPointerUp(event: PointerEvent) {
      longPressHandlers.onPointerUp?.(event);
      const start = pressStart.current;
      pressStart.current = null;
      if (!start || hasBecomeLongPress(start.nativeEvent)) return;
      const x = event.clientX - start.clientX;
      const y = event.clientY - start.clientY;
      if (Math.abs(x) > minSidewaysSwipePx && Math.abs(x) > 2 * Math.abs(y)) {
        hasSwiped.current = true;
        onSideways(x < 0 ? -1 : 1);
      } else if (Math.abs(y) > minSidewaysSwipePx / 2 && Math.abs(y) > 2 * Math.abs(x)) {
        hasSwiped.current = true;
        onUpOrDown?.();
      }
    },
    /** Suppresses the click that the browser fires after a swipe. */
    onClickCapture(event: { stopPropagation(): void; preventDefault(): void }) {
      if (!hasSwiped.current) return;
      hasSwiped.current = false;
      event.stopPropagation();
      event.preventDefault();
    },
  };
}
