import { mdiChevronDown, mdiChevronUp } from "@mdi/js";
import type { CSSProperties, ReactNode } from "react";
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

/** A dashboard card under its title. */
export function Card({ title, actions, single, state, runs, open = true, onToggle, children }: Props) {
  return (
    <section
      className={["k-card", single && "k-single", state && "k-lit", runs && "k-runs"].filter(Boolean).join(" ")}
      style={state ? ({ "--state": state } as CSSProperties) : undefined}
    >
      <div className="k-head">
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
