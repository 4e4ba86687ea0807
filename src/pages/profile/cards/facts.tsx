import type { ReactNode } from "react";
import "./facts.css";

/** A labelled value in a card. */
export function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="k-row k-fact">
      <span className="k-key">{label}</span>
      <span className="k-grow">{children}</span>
    </div>
  );
}

/** A name and its number. The numbers in a list are aligned. */
export function Figure({ label, children, tone }: { label: ReactNode; children: ReactNode; tone?: string }) {
  return (
    <p className="k-figure">
      <span>{label}</span>
      <span className={tone}>{children}</span>
    </p>
  );
}

/** A group of `Figure` rows with an optional title. */
export function FigureGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="k-figures">
      {title && <h3>{title}</h3>}
      {children}
    </div>
  );
}
