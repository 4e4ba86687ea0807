import "./list_sheet.css";
import { mdiClose, mdiFilterVariant } from "@mdi/js";
import { type ReactNode, useDeferredValue, useState } from "react";
import { Icon } from "../common/icon.tsx";
import { Sheet } from "../common/sheet.tsx";

interface Props {
  /** Name of the sheet, for screen readers. */
  sheetLabel: string;
  /** Whether a filter hides part of the list. */
  isFiltering: boolean;
  /** Describes which part of the list is shown. */
  summary?: ReactNode;
  /** Content of the sheet. */
  children: ReactNode;
}

/**
 * Bar below a long list. It describes what the list shows, and has the button that opens the sheet with the filters.
 * Use it as the `footer` of a `PageFrame`.
 */
export function FilterBarWithSheet({ sheetLabel, isFiltering, summary, children }: Props) {
  const [isOpen, setIsOpen] = useState(false);
  // Delays the sheet's first rendering until the list is visible.
  const hasSheet = useDeferredValue(true, false);
  return (
    <>
      {hasSheet && (
        <Sheet isAboveFilterBar open={isOpen} onClose={() => setIsOpen(false)} accessibleName={sheetLabel}>
          <div className="ls-pane">{children}</div>
        </Sheet>
      )}
      <div className="ls-bar">
        {summary && <div className="k-grow">{summary}</div>}
        <button type="button" className="k-tap ls-key" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          <Icon path={isOpen ? mdiClose : mdiFilterVariant} className={isFiltering && !isOpen ? "k-orange" : ""} />
          {isOpen ? "Close" : "Filter"}
        </button>
      </div>
    </>
  );
}
