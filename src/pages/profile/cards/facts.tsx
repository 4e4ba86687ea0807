import type { ReactNode } from "react";
import "./facts.css";

/** Something that a card tells, under its quiet label. */
export function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="k-row k-fact">
      <span className="k-key">{label}</span>
      <span className="k-grow">{children}</span>
    </div>
  );
}

/** A name and its figure; the figures of a list line up. */
export function Figure({ label, children, tone }: { label: ReactNode; children: ReactNode; tone?: string }) {
  return (
    <p className="k-figure">
      <span>{label}</span>
      <span className={tone}>{children}</span>
    </p>
  );
}

/** A group of figures inside a card. */
export function Figures({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="k-figures">
      {title && <h3>{title}</h3>}
      {children}
    </div>
  );
}
