import { type ReactNode, useEffect, useRef, useState } from "react";

const settledMs = 100;
const litMs = 2000;

/** A row that a link leads to: the page opens there, and the row lights up for a moment. */
export function HighlightedRow({ on, children }: { on: boolean; children: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  const [lit, setLit] = useState(false);
  useEffect(() => {
    if (!on) return;
    const show = () => row.current?.scrollIntoView({ block: "center" });
    show();
    // Sections have their real heights only once they were in sight.
    const settled = setTimeout(() => {
      show();
      setLit(true);
    }, settledMs);
    const end = setTimeout(() => setLit(false), settledMs + litMs);
    return () => {
      clearTimeout(settled);
      clearTimeout(end);
    };
  }, [on]);
  return (
    <div ref={row} className={`k-led ${lit ? "on" : ""}`}>
      {children}
    </div>
  );
}
