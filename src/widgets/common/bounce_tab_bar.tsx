import { type ReactNode, useState } from "react";
import "./bounce_tab_bar.css";
import { layoutPart } from "../../utils/layout_parts.ts";

interface Props {
  /** `icon` is the tab's icon, which stands above the label. */
  items: readonly { label: string; icon: ReactNode }[];
  index: number;
  /** Whether the bar stands at the top of the page instead of the bottom. */
  isAtTop?: boolean;
  onTabChanged(index: number): void;
}

/** Tab bar in which the icon of a tapped tab bounces. */
export function BounceTabBar({ items, index: selectedIndex, isAtTop = false, onTabChanged }: Props) {
  const [taps, setTaps] = useState(0);
  const choose = (index: number) => {
    onTabChanged(index);
    setTaps(taps + 1);
  };
  return (
    <div
      className={`k-bounce ${isAtTop ? "top" : ""}`}
      {...(!isAtTop && layoutPart("uncoveredButtons"))}
      role="tablist"
    >
      {items.map(({ label, icon }, index) => (
        <button
          key={label}
          type="button"
          role="tab"
          aria-selected={index === selectedIndex}
          className="k-tap"
          onClick={() => choose(index)}
        >
          <span
            key={index === selectedIndex ? taps : "still"}
            className={index === selectedIndex && taps > 0 ? "jumps" : ""}
          >
            {icon}
          </span>
          {label}
        </button>
      ))}
    </div>
  );
}
