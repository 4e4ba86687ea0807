import { type ReactNode, useState } from "react";
import "./bounce_tab_bar.css";
import { layoutPart } from "../../utils/layout_parts.ts";

interface Props {
  /** An icon over its title. */
  items: readonly { label: string; view: ReactNode }[];
  index: number;
  /** It stands at the top of the page. */
  atTop?: boolean;
  onTabChanged(index: number): void;
}

/** Tabs whose chosen item jumps shortly. */
export function BounceTabBar({ items, index: chosen, atTop = false, onTabChanged }: Props) {
  const [taps, setTaps] = useState(0);
  const choose = (index: number) => {
    onTabChanged(index);
    setTaps(taps + 1);
  };
  return (
    <div className={`k-bounce ${atTop ? "top" : ""}`} {...(!atTop && layoutPart("uncoveredButtons"))} role="tablist">
      {items.map(({ label, view }, index) => (
        <button
          key={label}
          type="button"
          role="tab"
          aria-selected={index === chosen}
          className="k-tap"
          onClick={() => choose(index)}
        >
          <span key={index === chosen ? taps : "still"} className={index === chosen && taps > 0 ? "jumps" : ""}>
            {view}
          </span>
          {label}
        </button>
      ))}
    </div>
  );
}
