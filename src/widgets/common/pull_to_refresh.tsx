import { type RefObject, useEffect, useRef, useState } from "react";

const minPullPx = 70;
const progressBarMs = 1000;

interface Props {
  /** The element that scrolls. */
  scrollerRef: RefObject<HTMLElement | null>;
  startRefresh(): void;
}

/** Calls `startRefresh` when the user pulls down at the top of a list. Shows a progress bar for a second. */
export function PullToRefreshListener({ scrollerRef, startRefresh }: Props) {
  const [isRefreshing, setIsRefreshing] = useState(false);
  const latestStartRefresh = useRef(startRefresh);
  latestStartRefresh.current = startRefresh;

  useEffect(() => {
    const scrollElement = scrollerRef.current;
    if (!scrollElement) return;
    let startY: number | null = null;
    let timer = 0;
    const onTouchStart = (event: TouchEvent) => {
      startY = scrollElement.scrollTop <= 0 && event.touches.length === 1 ? event.touches[0]!.clientY : null;
    };
    const onTouchEnd = (event: TouchEvent) => {
      const hasPulledEnough =
        startY !== null && event.changedTouches[0]!.clientY - startY > minPullPx && scrollElement.scrollTop <= 0;
      startY = null;
      if (!hasPulledEnough) return;
      setIsRefreshing(true);
      latestStartRefresh.current();
      window.clearTimeout(timer);
      timer = window.setTimeout(() => setIsRefreshing(false), progressBarMs);
    };
    scrollElement.addEventListener("touchstart", onTouchStart, { passive: true });
    scrollElement.addEventListener("touchend", onTouchEnd, { passive: true });
    return () => {
      window.clearTimeout(timer);
      scrollElement.removeEventListener("touchstart", onTouchStart);
      scrollElement.removeEventListener("touchend", onTouchEnd);
    };
  }, [scrollerRef]);

  return isRefreshing ? (
    <span className="k-fill thin k-run k-pulled" role="status" aria-label="Refreshing">
      <i />
    </span>
  ) : null;
}
