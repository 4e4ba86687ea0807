import "./panels.css";
import { type ReactNode, useState } from "react";

interface Props {
  title: string;
  /** Below the title, for what the player must know in either form. */
  note?: ReactNode;
  /** Beside the title while the panel is folded. */
  left?: ReactNode;
  right?: ReactNode;
  /** Below the header, folded or not. */
  figures?: ReactNode;
  children: ReactNode;
}

/** A tool above a page: one line that tells what it does, and all of it after a tap. */
export function FoldingPanel({ title, note, left, right, figures, children }: Props) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="pp" aria-label={title}>
      <button type="button" className="k-tap pp-head" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        {!isOpen && <span className="pp-side">{left}</span>}
        <span className="pp-title">
          <b>{title}</b>
          <small>{isOpen ? "(tap to fold)" : "(tap to expand)"}</small>
          {note}
        </span>
        {!isOpen && <span className="pp-side pp-right">{right}</span>}
      </button>
      {figures}
      {isOpen && <div className="pp-body">{children}</div>}
    </section>
  );
}
