import "./panels.css";
import { type ReactNode, useState } from "react";

interface Props {
  title: string;
  /** Below the title, for what the player must know in either form. */
  note?: ReactNode;
  /** Beside the title while the panel is folded. */
  left?: ReactNode;
  right?: ReactNode;
  /** Beside the title in either form. */
  state?: ReactNode;
  /** Below the header, folded or not. */
  figures?: ReactNode;
  children: ReactNode;
}

/** A tool above a page: one line that tells what it does, and all of it after a tap. */
export function FoldingPanel({ title, note, left, right, state, figures, children }: Props) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="pp" aria-label={title}>
      <button type="button" className="k-tap pp-head" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span className="pp-side">{!isOpen && left}</span>
        <span className="pp-title">
          <b>{title}</b>
          <small>{isOpen ? "(tap to fold)" : "(tap to expand)"}</small>
          {note}
        </span>
        <span className="pp-side pp-right">
          {state}
          {!isOpen && right}
        </span>
      </button>
      {figures}
      {isOpen && <div className="pp-body">{children}</div>}
    </section>
  );
}
