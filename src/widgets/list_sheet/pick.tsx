import "./list_sheet.css";
import type { ReactNode } from "react";

interface Props {
  isOn: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

/** One of many kinds that a list may show. They stand in an `ls-picks`. */
export function Pick({ isOn, onChange, children }: Props) {
  return (
    <button type="button" className="k-tap ls-pick" aria-pressed={isOn} onClick={() => onChange(!isOn)}>
      {children}
    </button>
  );
}
