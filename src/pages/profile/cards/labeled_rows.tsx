import type { ReactNode } from "react";
import "./labeled_rows.css";

/** Row with a label and its value in a card. */
export function LabeledRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="k-row k-fact">
      <span className="k-key">{label}</span>
      <span className="k-grow">{children}</span>
    </div>
  );
}

/** Row with a name and its number. The numbers in a list are aligned. */
export function LabeledNumber({
  label,
  children,
  tone: colorClass,
}: {
  label: ReactNode;
  children: ReactNode;
  tone?: string;
}) {
  return (
    <p className="k-figure">
      <span>{label}</span>
      <span className={colorClass}>{children}</span>
    </p>
  );
}

/** A group of `LabeledNumber` rows with an optional title. */
export function LabeledNumberGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="k-figures">
      {title && <h3>{title}</h3>}
      {children}
    </div>
  );
}
