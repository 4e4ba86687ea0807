import type { CSSProperties } from "react";
import { Icon } from "../common/icon.tsx";

/** An icon above five slanted ticks, which show a level from 1 to 5. */
export function IconWithLevelTicksBelow({ path, level }: { path: string; level: number }) {
  return (
    <span className="k-steps" style={{ "--s": level } as CSSProperties}>
      <Icon path={path} />
    </span>
  );
}
