import { type RefObject, useEffect, useRef, useState } from "react";

const farEnough = 70;
const shownMs = 1000;

interface Props {
  /** What scrolls. */
  scroll: RefObject<HTMLElement | null>;
  onRefresh(): void;
}

/** A pull at the top edge refreshes; the runner shows for a second that something happens. */
export function PullToRefresh({ scroll, onRefresh }: Props) {
  const [busy, setBusy] = useState(false);
  const refresh = useRef(onRefresh);
  refresh.current = onRefresh;

  useEffect(() => {
    const element = scroll.current;
    if (!element) return;
    let from: number | null = null;
    let timer = 0;
    const begin = (event: TouchEvent) => {
      from = element.scrollTop <= 0 && event.touches.length === 1 ? event.touches[0]!.clientY : null;
    };
    const end = (event: TouchEvent) => {
      const pulled = from !== null && event.changedTouches[0]!.clientY - from > farEnough && element.scrollTop <= 0;
      from = null;
      if (!pulled) return;
      setBusy(true);
      refresh.current();
      window.clearTimeout(timer);
      timer = window.setTimeout(() => setBusy(false), shownMs);
    };
    element.addEventListener("touchstart", begin, { passive: true });
    element.addEventListener("touchend", end, { passive: true });
    return () => {
      window.clearTimeout(timer);
      element.removeEventListener("touchstart", begin);
      element.removeEventListener("touchend", end);
    };
  }, [scroll]);

  return busy ? (
    <span className="k-fill thin k-run k-pulled" role="status" aria-label="Refreshing">
      <i />
    </span>
  ) : null;
}
