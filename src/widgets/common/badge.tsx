import type { CSSProperties, ReactNode } from "react";

/** A small label on a tint of its own colour, e.g. `<Badge tone="green">Online</Badge>`. */
export function Badge({ tone, children, title }: { tone: BadgeTone; children: ReactNode; title?: string }) {
  return (
    <span className="k-badge" style={{ "--t": `var(--${tone})` } as CSSProperties} title={title}>
      {children}
    </span>
  );
}

export type BadgeTone = "green" | "red" | "orange" | "amber" | "blue" | "brown" | "purple" | "pink" | "quiet";
