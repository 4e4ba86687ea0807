import "./list_sheet.css";
import { mdiClose, mdiFilterVariant } from "@mdi/js";
import { type ReactNode, useDeferredValue, useState } from "react";
import { Icon } from "../common/icon.tsx";
import { Sheet } from "../common/sheet.tsx";

interface Props {
  /** What the sheet is for. */
  label: string;
  /** Something of the list is left out. */
  isFiltering: boolean;
  /** What is shown, in words. */
  shown?: ReactNode;
  /** Of the sheet. */
  children: ReactNode;
}

/** At the lower edge of a long list: says what it shows, and brings the sheet that changes that. A page's `foot`. */
export function FilterBar({ label, isFiltering, shown, children }: Props) {
  const [isOpen, setIsOpen] = useState(false);
  // The list is there first.
  const hasSheet = useDeferredValue(true, false);
  return (
    <>
      {hasSheet && (
        <Sheet onBar open={isOpen} onClose={() => setIsOpen(false)} label={label}>
          <div className="ls-pane">{children}</div>
        </Sheet>
      )}
      <div className="ls-bar">
        {shown && <div className="k-grow">{shown}</div>}
        <button type="button" className="k-tap ls-key" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          <Icon path={isOpen ? mdiClose : mdiFilterVariant} className={isFiltering && !isOpen ? "k-orange" : ""} />
          {isOpen ? "Close" : "Filter"}
        </button>
      </div>
    </>
  );
}
