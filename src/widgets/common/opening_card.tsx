import "./opening_card.css";
import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import type { ReactNode } from "react";
import { Icon } from "./icon.tsx";

interface Props {
  name: string;
  isOpen: boolean;
  onToggle(): void;
  /** Always there. A tap on it opens the card, unless it falls on a button. */
  head: ReactNode;
  className?: string;
  /** What the open card holds below its head. */
  children: ReactNode;
}

/** A card of a `CardGrid` that opens in place. */
export function OpeningCard({ name, isOpen, onToggle, head, className = "", children }: Props) {
  return (
    <article className={`k-opening ${className}`} aria-label={name}>
      <div className="k-opening-head">
        {head}
        <button
          type="button"
          className="k-tap k-opening-key"
          aria-label={`Details of ${name}`}
          aria-expanded={isOpen}
          onClick={onToggle}
        >
          <Icon path={isOpen ? mdiChevronUp : mdiChevronDown} />
        </button>
      </div>
      {isOpen && <div className="k-opening-body">{children}</div>}
    </article>
  );
}
