import "./panels.css";
import { type ReactNode, useState } from "react";

interface Props {
  title: string;
  /** Shown below the title, whether the panel is open or not. */
  noteBelowTitle?: ReactNode;
  /** Shown next to the title while the panel is closed. */
  leftSummaryWhenClosed?: ReactNode;
  rightSummaryWhenClosed?: ReactNode;
  /** Shown next to the title, whether the panel is open or not. */
  status?: ReactNode;
  /** Shown below the header, whether the panel is open or not. */
  alwaysShownContent?: ReactNode;
  children: ReactNode;
}

/** A panel above a web page: one line that summarises the tool, and its details after a tap. */
export function FoldingPanel({
  title,
  noteBelowTitle,
  leftSummaryWhenClosed,
  rightSummaryWhenClosed,
  status,
  alwaysShownContent,
  children,
}: Props) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="pp" aria-label={title}>
      <button type="button" className="k-tap pp-head" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span className="pp-side">{!isOpen && leftSummaryWhenClosed}</span>
        <span className="pp-title">
          <b>{title}</b>
          <small>{isOpen ? "(tap to fold)" : "(tap to expand)"}</small>
          {noteBelowTitle}
        </span>
        <span className="pp-side pp-right">
          {status}
          {!isOpen && rightSummaryWhenClosed}
        </span>
      </button>
      {alwaysShownContent}
      {isOpen && <div className="pp-body">{children}</div>}
    </section>
  );
}
