import "./panels.css";
import CircularProgress from "@mui/material/CircularProgress";
import { type ReactNode, useState } from "react";
import { unawaited } from "../../../../utils/unawaited.ts";
import { useLongPress } from "../../../common/use_long_press.ts";

interface Props {
  /** The tooltip. */
  tooltip?: string;
  hasBorder?: boolean;
  /** Spends something in the game. The promise ends with the game's response. */
  onTap(): Promise<void>;
  onLongPress?(): void;
  children: ReactNode;
}

/**
 * One of many small buttons in a panel's `.pp-chips`, which spend something in the game. Shows at once that the game has
 * been asked, and ignores further taps until its response: users who see no effect tap again, and would spend twice.
 */
export function ChipButton({ tooltip, hasBorder, onTap, onLongPress, children }: Props) {
  const [isPending, setIsPending] = useState(false);
  const longPressHandlers = useLongPress(onLongPress);
  const spendOnce = async () => {
    if (isPending) return;
    setIsPending(true);
    try {
      await onTap();
    } finally {
      setIsPending(false);
    }
  };
  return (
    <button
      type="button"
      className={`k-tap pp-chip ${hasBorder ? "pp-edged" : ""}`}
      title={tooltip}
      aria-busy={isPending}
      onClick={() => unawaited(spendOnce, "panel button")}
      {...longPressHandlers}
    >
      {children}
      {isPending && (
        <span className="pp-pending">
          <CircularProgress size={20} color="inherit" />
        </span>
      )}
    </button>
  );
}
