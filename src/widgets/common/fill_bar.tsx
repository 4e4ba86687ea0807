import type { CSSProperties, ReactNode } from "react";

interface Props {
  /** 0 to 1; above its maximum a bar is simply full. */
  part: number;
  color: string;
  /** Black figures in the middle. */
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
    >
      <i />
      {children !== undefined && <b>{children}</b>}
    </span>
  );
}
