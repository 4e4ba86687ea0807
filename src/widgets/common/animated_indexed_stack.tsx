import { type ReactNode, useEffect, useRef } from "react";
import { InFrontProvider } from "./use_is_page_visible.ts";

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
  const stackRef = useRef<HTMLDivElement>(null);
  const visibleIndex = Math.min(Math.max(index, 0), children.length - 1);
  const visibleKey = children[visibleIndex]?.key;
  const previousKey = useRef(visibleKey);

  useEffect(() => {
    if (previousKey.current === visibleKey) return;
    previousKey.current = visibleKey;
    if (window.matchMedia("(prefers-reduced-motion: reduce)").matches) return;
    const scaleKeyframes = [{ transform: "none" }, { transform: "scale(0.995)" }, { transform: "none" }];
    stackRef.current?.animate?.(scaleKeyframes, { duration: 200, easing: "ease-in" });
  }, [visibleKey]);

  return (
    <div ref={stackRef} style={{ position: "absolute", inset: 0 }}>
      {children.map((child, childIndex) => (
        <div
          key={child.key}
          style={{ position: "absolute", inset: 0, visibility: childIndex === visibleIndex ? "visible" : "hidden" }}
          inert={childIndex !== visibleIndex}
        >
          <InFrontProvider isInFront={childIndex === visibleIndex}>{child.view}</InFrontProvider>
        </div>
      ))}
    </div>
  );
}
