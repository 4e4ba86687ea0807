import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import type { CSSProperties, MouseEvent, ReactNode } from "react";
import { IconButton } from "./icon_button.tsx";

interface Props {
  title: string;
  /** Right of the title. */
  actions?: ReactNode;
  /** The actions are the card's content, or most of it: one row, as high as they are. */
  single?: boolean;
  /** Lights the card's edge: the colour of a state. */
  state?: string;
  /** Time is running here: the title stands on a lit plate. */
  runs?: boolean;
  /** With `onToggle` the card folds. */
  open?: boolean;
  onToggle?(): void;
  children?: ReactNode;
}

/** Above the column of a card's alert buttons. */
export const AlertCaption = () => (
  <span className="k-caption" aria-hidden="true">
    ALERT
  </span>
);

/** A dashboard card under its title. */
export function Card({ title, actions, single, state, runs, open = true, onToggle, children }: Props) {
  const tapHead = ({ target }: MouseEvent) => {
    const isForHead = !(target as Element).closest("button, a");
    // Whoever marks text ends with a click, too.
    if (isForHead && getSelection()?.isCollapsed !== false) onToggle?.();
  };
  return (
    <section
      className={["k-card", single && "k-single", state && "k-lit", runs && "k-runs"].filter(Boolean).join(" ")}
      style={state ? ({ "--state": state } as CSSProperties) : undefined}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the arrow does the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the arrow does the same */}
      <div className={onToggle ? "k-head k-opens" : "k-head"} onClick={tapHead}>
        <h2 className="k-plate">{title}</h2>
        {actions}
        {onToggle && (
          <>
            <span className="k-grow" />
            <IconButton
              path={open ? mdiChevronUp : mdiChevronDown}
              label={open ? `Fold ${title}` : `Open ${title}`}
              onTap={onToggle}
            />
          </>
        )}
      </div>
      <div className="k-body">{children}</div>
    </section>
  );
}
