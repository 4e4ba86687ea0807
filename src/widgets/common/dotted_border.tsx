import type { ReactNode } from "react";

interface Props {
  color: string;
  strokeWidth?: number;
  /** Lengths of dash and gap; a gap of 0 draws a whole line. */
  dashPattern?: readonly [number, number];
  padding?: number;
  children: ReactNode;
}

/** A dashed rectangle around its content. */
export function DottedBorder({ color, strokeWidth = 1, dashPattern = [3, 1], padding = 2, children }: Props) {
  return (
    <div style={{ position: "relative", padding }}>
      <svg
        aria-hidden="true"
        width="100%"
        height="100%"
        style={{ position: "absolute", inset: 0, pointerEvents: "none" }}
      >
        <rect
          x={strokeWidth / 2}
          y={strokeWidth / 2}
          width={`calc(100% - ${strokeWidth}px)`}
          height={`calc(100% - ${strokeWidth}px)`}
          fill="none"
          stroke={color}
          strokeWidth={strokeWidth}
          strokeDasharray={dashPattern.join(" ")}
          rx={4}
        />
      </svg>
      {children}
    </div>
  );
}
