import { type ReactNode, useLayoutEffect, useRef } from "react";
import { LoadingSkeleton } from "./status_messages.tsx";

interface Props {
  initialHeight?: number | string;
  children: ReactNode;
}

/**
 * Keeps the height of its last content while the next content loads, so that everything below stays in place. Before
 * the first content it has the CSS height `initialHeight`, by default none.
 */
export function KeepHeightWhileLoading({ initialHeight = 0, children }: Props) {
  const contentRef = useRef<HTMLDivElement>(null);
  const lastHeight = useRef<number | string>(initialHeight);
  useLayoutEffect(() => {
    if (children) lastHeight.current = contentRef.current?.offsetHeight ?? 0;
  });
  if (children) return <div ref={contentRef}>{children}</div>;
  return (
    <div className="k-kept k-late" style={{ height: lastHeight.current }}>
      <LoadingSkeleton rows={1} />
    </div>
  );
}
