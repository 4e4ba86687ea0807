import type { CSSProperties } from "react";
import { Icon } from "../common/icon.tsx";

/** One glyph over five leaning ticks: how far something has gone, 1 to 5. */
export function SteppedIcon({ path, step }: { path: string; step: number }) {
  return (
    <span className="k-steps" style={{ "--s": step } as CSSProperties}>
      <Icon path={path} />
    </span>
  );
}
