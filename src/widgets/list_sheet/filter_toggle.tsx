import "./list_sheet.css";
import type { ReactNode } from "react";

interface Props {
  areItemsShown: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

/**
 * Toggle button for one kind of items that a list may show. Place several of them in an element with the class
 * `ls-picks`.
 */
export function ShowItemsToggle({ areItemsShown, onChange, children }: Props) {
  return (
    <button
      type="button"
      className="k-tap ls-pick"
      aria-pressed={areItemsShown}
      onClick={() => onChange(!areItemsShown)}
    >
      {children}
    </button>
  );
}
