import "./swipe_card.css";
import { mdiDotsVertical } from "@mdi/js";
import type { MouseEvent, ReactNode } from "react";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";
import { MenuButton } from "./menu_button.tsx";

export interface CardAction {
  path: string;
  label: string;
  /** Fills its part of the pane. */
  color: string;
  run(): void;
}

interface Props {
  /** They come from the left, the others from the right. */
  start?: readonly CardAction[];
  end?: readonly CardAction[];
  children: ReactNode;
}

/** A card that a finger pushes aside. Mouse and keyboard have a `CardMenu` with the same actions. */
export function SwipeCard({ start = [], end = [], children }: Props) {
  const card =
    end.length === 0 ? (
      <div>{children}</div>
    ) : (
      <div className="k-swipe">
        <div>{children}</div>
        <Pane actions={end} />
      </div>
    );
  if (start.length === 0) return card;
  return (
    <div className="k-swipe k-from-left">
      {card}
      <Pane actions={start} />
    </div>
  );
}

function Pane({ actions }: { actions: readonly CardAction[] }) {
  const act = (run: () => void) => (event: MouseEvent<HTMLButtonElement>) => {
    event.currentTarget.closest(".k-swipe")?.scrollTo({ left: 0, behavior: "smooth" });
    run();
  };
  return (
    <div className={actions.length === 1 ? "k-pane k-narrow" : "k-pane"}>
      {actions.map(({ path, label, color, run }) => (
        <button
          key={path}
          type="button"
          tabIndex={-1}
          className="k-tap"
          style={{ background: color }}
          onClick={act(run)}
        >
          <Icon path={path} size="l" />
          {label}
        </button>
      ))}
    </div>
  );
}

/** What can be done with the card, where there is no finger to swipe with. */
export function CardMenu({ name, actions }: { name: string; actions: readonly CardAction[] }) {
  const [first, ...others] = actions;
  // Long lists are drawn the faster.
  if (!first || !window.matchMedia("(any-hover: hover)").matches) return null;
  return (
    <span className="k-card-menu">
      {others.length === 0 ? (
        <IconButton path={first.path} label={`${first.label}: ${name}`} onTap={first.run} />
      ) : (
        <MenuButton small size="s" path={mdiDotsVertical} label={`More for ${name}`} actions={actions} />
      )}
    </span>
  );
}
