import type { CSSProperties, ReactNode } from "react";

/** A small label on a tint of its own colour, e.g. `<ColoredLabel tone="green">Online</ColoredLabel>`. */
export function ColoredLabel({ tone, children, title }: { tone: ThemeColorName; children: ReactNode; title?: string }) {
  return (
    <span className="k-badge" style={{ "--t": `var(--${tone})` } as CSSProperties} title={title}>
      {children}
    </span>
  );
}

export type ThemeColorName = "green" | "red" | "orange" | "amber" | "blue" | "brown" | "purple" | "pink" | "quiet";
