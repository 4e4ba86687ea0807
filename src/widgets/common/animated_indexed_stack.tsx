import { type ReactNode, useEffect, useRef } from "react";

interface Props {
  index: number;
  /** All views stay mounted, each under its own key. Only the view at `index` is visible. */
  children: { key: string; view: ReactNode }[];
}

/**
 * Shows one of several views and keeps the others mounted, with their state. A change of view plays a short scale
 * animation.
 */
export function AnimatedIndexedStack({ index, children }: Props) {
  const box = useRef<HTMLDivElement>(null);
  const shown = Math.min(Math.max(index, 0), children.length - 1);
  const key = children[shown]?.key;
  const previousKey = useRef(key);

  useEffect(() => {
    if (previousKey.current === key) return;
    previousKey.current = key;
    if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const frames = [{ transform: "none" }, { transform: "scale(0.995)" }, { transform: "none" }];
    box.current?.animate?.(frames, { duration: 200, easing: "ease-in" });
  }, [key]);

  return (
    <div ref={box} style={{ position: "absolute", inset: 0 }}>
      {children.map((child, place) => (
        <div
          key={child.key}
          style={{ position: "absolute", inset: 0, visibility: place === shown ? "visible" : "hidden" }}
          inert={place !== shown}
        >
          {child.view}
        </div>
      ))}
    </div>
  );
}
