import "./list_sheet.css";
import type { ReactNode } from "react";

interface Props {
  isOn: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

/**
 * Toggle button for one kind of items that a list may show. Place several of them in an element with the class
 * `ls-picks`.
 */
export function FilterToggle({ isOn, onChange, children }: Props) {
  return (
    <button type="button" className="k-tap ls-pick" aria-pressed={isOn} onClick={() => onChange(!isOn)}>
      {children}
    </button>
  );
}
