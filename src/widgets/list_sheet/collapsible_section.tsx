import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import { type ReactNode, useState } from "react";
import { Icon } from "../common/icon.tsx";

interface Props {
  title: string;
  /** Whether an option in the section is in effect. Shown in the title, even while the section is folded. */
  hasActiveOption: boolean;
  children: ReactNode;
}

/** A section with rarely used options, which is folded at first. */
export function CollapsibleSection({ title, hasActiveOption, children }: Props) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="k-card ls-fold">
      <button type="button" className="k-tap k-line" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <b className="k-grow">{title}</b>
        {hasActiveOption && <span className="ls-active">ACTIVE</span>}
        <Icon path={isOpen ? mdiChevronUp : mdiChevronDown} className="k-quiet" />
      </button>
      {isOpen && <div>{children}</div>}
    </section>
  );
}
