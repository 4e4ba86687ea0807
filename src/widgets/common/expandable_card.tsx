import "./expandable_card.css";
import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import type { ReactNode } from "react";
import { Icon } from "./icon.tsx";

interface Props {
  /** Name of the card for screen readers, such as a player's name. */
  accessibleName: string;
  isOpen: boolean;
  onToggle(): void;
  /** Always visible. A tap outside of its buttons opens or closes the card. */
  header: ReactNode;
  className?: string;
  /** Shown below the header while the card is open. */
  children: ReactNode;
}

/** A card of a `CardGrid` that opens in place. The page stores which cards are open. */
export function ExpandableCard({ accessibleName, isOpen, onToggle, header, className = "", children }: Props) {
  return (
    <article className={`k-opening ${className}`} aria-label={accessibleName}>
      <div className="k-opening-head">
        {header}
        <button
          type="button"
          className="k-tap k-opening-key"
          aria-label={`Details of ${accessibleName}`}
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
