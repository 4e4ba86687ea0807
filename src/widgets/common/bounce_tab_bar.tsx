import { type ReactNode, useState } from "react";
import "./bounce_tab_bar.css";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";

interface Props {
  /** `icon` is the tab's icon, which stands above the label. */
  tabs: readonly { label: string; icon: ReactNode }[];
  selectedIndex: number;
  /** Whether the bar stands at the top of the page instead of the bottom. */
  isAtTop?: boolean;
  onTabChanged(index: number): void;
}

/** Tab bar in which the icon of a tapped tab bounces. */
export function BounceTabBar({ tabs, selectedIndex, isAtTop = false, onTabChanged }: Props) {
  const [tapCount, setTapCount] = useState(0);
  const selectTab = (index: number) => {
    onTabChanged(index);
    setTapCount(tapCount + 1);
  };
  return (
    <div
      className={`k-bounce ${isAtTop ? "top" : ""}`}
      {...(!isAtTop && getLayoutPartAttribute("uncoveredButtons"))}
      role="tablist"
    >
      {tabs.map(({ label, icon }, index) => (
        <button
          key={label}
          type="button"
          role="tab"
          aria-selected={index === selectedIndex}
          className="k-tap"
          onClick={() => selectTab(index)}
        >
          <span
            key={index === selectedIndex ? tapCount : "still"}
            className={index === selectedIndex && tapCount > 0 ? "jumps" : ""}
          >
            {icon}
          </span>
          {/* The element lets React insert the icon again after a browser extension has replaced the text. */}
          <span>{label}</span>
        </button>
      ))}
    </div>
  );
}
