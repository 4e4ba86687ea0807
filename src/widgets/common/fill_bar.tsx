import { Children, type CSSProperties, type ReactNode } from "react";

interface Props {
  /** 0 to 1; above its maximum a bar is simply full. */
  part: number;
  color: string;
  /** Black figures in the middle: plain text. */
  children?: ReactNode;
  size?: "s" | "l" | "thin";
  label?: string;
  className?: string;
}

export function FillBar({ part, color, children, size, label, className }: Props) {
  const p = Number.isFinite(part) ? Math.min(1, Math.max(0, part)) : 0;
  return (
    <span
      className={["k-fill", size, className].filter(Boolean).join(" ")}
      style={{ "--c": color, "--p": p } as CSSProperties}
      role="meter"
      aria-label={label}
      aria-valuenow={Math.round(p * 100)}
      // Screen readers tell a meter's value, not what is written on it.
      aria-valuetext={Children.toArray(children).join("") || undefined}
    >
      <i />
      {children !== undefined && <b>{children}</b>}
    </span>
  );
}
