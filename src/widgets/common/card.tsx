import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import type { CSSProperties, MouseEvent, ReactNode } from "react";
import { IconButton } from "./icon_button.tsx";

interface Props {
  title: string;
  /** Buttons to the right of the title. */
  actions?: ReactNode;
  /** Puts the title and the actions into one row, for a card without much other content. */
  isSingleRow?: boolean;
  /** Colour of the card's edge, which shows a state such as hospital or jail. */
  stateColor?: string;
  /** Highlights the title while the card counts down to something. */
  isTitleHighlighted?: boolean;
  /** Whether the card is unfolded. Only cards with `onToggle` can be folded. */
  isOpen?: boolean;
  onToggle?(): void;
  children?: ReactNode;
}

/** Column heading above the reminder buttons of the dashboard's cards. */
export const ReminderColumnHeading = () => (
  <span className="k-caption" aria-hidden="true">
    ALERT
  </span>
);

/** A dashboard card with a title, which can be folded. */
export function TitledCard({
  title,
  actions,
  isSingleRow,
  stateColor,
  isTitleHighlighted,
  isOpen = true,
  onToggle,
  children,
}: Props) {
  const onHeadTap = ({ target }: MouseEvent) => {
    const isOutsideButtons = !(target as Element).closest("button, a");
    // Ignores the click that ends a text selection.
    if (isOutsideButtons && getSelection()?.isCollapsed !== false) onToggle?.();
  };
  return (
    <section
      className={["k-card", isSingleRow && "k-single", stateColor && "k-lit", isTitleHighlighted && "k-runs"]
        .filter(Boolean)
        .join(" ")}
      style={stateColor ? ({ "--state": stateColor } as CSSProperties) : undefined}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow button does the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the arrow button does the same */}
      <div className={onToggle ? "k-head k-opens" : "k-head"} onClick={onHeadTap}>
        <h2 className="k-plate">{title}</h2>
        {actions}
        {onToggle && (
          <>
            <span className="k-grow" />
            <IconButton
              icon={isOpen ? mdiChevronUp : mdiChevronDown}
              label={isOpen ? `Fold ${title}` : `Open ${title}`}
              onTap={onToggle}
            />
          </>
        )}
      </div>
      <div className="k-body">{children}</div>
    </section>
  );
}
