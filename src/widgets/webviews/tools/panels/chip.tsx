import "./panels.css";
import type { ReactNode } from "react";
import { useLongPress } from "../../../common/use_long_press.ts";

interface Props {
  /** The tooltip. */
  tooltip?: string;
  hasBorder?: boolean;
  onTap(): void;
  onLongPress?(): void;
  children: ReactNode;
}

/** One of many small buttons in a panel's `.pp-chips`. Quick successive taps all count. */
export function ChipButton({ tooltip, hasBorder, onTap, onLongPress, children }: Props) {
  const longPressHandlers = useLongPress(onLongPress);
  return (
    <button
      type="button"
      className={`k-tap pp-chip ${hasBorder ? "pp-edged" : ""}`}
      title={tooltip}
      onClick={onTap}
      {...longPressHandlers}
    >
      {children}
    </button>
  );
}
