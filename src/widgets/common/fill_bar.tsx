import { Children, type CSSProperties, type ReactNode } from "react";

interface Props {
  /** Filled part of the bar, from 0 to 1. Larger values show a full bar. */
  fraction: number;
  color: string;
  /** Text in the middle of the bar. */
  children?: ReactNode;
  size?: "s" | "l" | "thin";
  accessibleName?: string;
  className?: string;
}

export function FillBar({ fraction, color, children, size, accessibleName, className }: Props) {
  const p = Number.isFinite(fraction) ? Math.min(1, Math.max(0, fraction)) : 0;
  // Joins all parts into one text. React would update each part in its own text node, in vain if a browser extension has
  // replaced these nodes.
  const text = Children.toArray(children).join("");
  return (
    <span
      className={["k-fill", size, className].filter(Boolean).join(" ")}
      style={{ "--c": color, "--p": p } as CSSProperties}
      role="meter"
      aria-label={accessibleName}
      aria-valuenow={Math.round(p * 100)}
      // Repeats the content as the meter's value, because screen readers announce only that.
      aria-valuetext={text || undefined}
    >
      <i />
      {children !== undefined && <b>{text}</b>}
    </span>
  );
}
