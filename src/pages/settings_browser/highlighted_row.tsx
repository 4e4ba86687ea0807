import { type ReactNode, useEffect, useRef, useState } from "react";

const secondScrollDelayMs = 100;
const highlightDurationMs = 2000;

/** Scrolls to a row and highlights it for a moment if `on` is true. Used for links to a single setting. */
export function HighlightedRow({ on, children }: { on: boolean; children: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  const [isHighlighted, setIsHighlighted] = useState(false);
  useEffect(() => {
    if (!on) return;
    const scrollToRow = () => row.current?.scrollIntoView({ block: "center" });
    scrollToRow();
    // Scrolls again, because sections have their final height only after they were visible.
    const scrollTimer = setTimeout(() => {
      scrollToRow();
      setIsHighlighted(true);
    }, secondScrollDelayMs);
    const highlightTimer = setTimeout(() => setIsHighlighted(false), secondScrollDelayMs + highlightDurationMs);
    return () => {
      clearTimeout(scrollTimer);
      clearTimeout(highlightTimer);
    };
  }, [on]);
  return (
    <div ref={row} className={`k-led ${isHighlighted ? "on" : ""}`}>
      {children}
    </div>
  );
}
