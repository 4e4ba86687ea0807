import { type ReactNode, useLayoutEffect, useRef } from "react";
import { Ghost } from "./states.tsx";

/** While the next content is on its way, what stands below stays where it is. A place that begins without any is flat. */
export function KeptPlace({ children }: { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const lastHeight = useRef(0);
  useLayoutEffect(() => {
    if (children) lastHeight.current = place.current?.offsetHeight ?? 0;
  });
  if (children) return <div ref={place}>{children}</div>;
  return (
    <div className="k-kept k-late" style={{ height: lastHeight.current }}>
      <Ghost rows={1} />
    </div>
  );
}
