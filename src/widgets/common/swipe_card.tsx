import "./swipe_card.css";
import { mdiDotsVertical } from "@mdi/js";
import { type PointerEvent, type ReactNode, useState, type WheelEvent } from "react";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";
import { MenuButton } from "./menu_button.tsx";
import { type Side, useSwipe } from "./use_swipe.ts";

export interface CardAction {
  path: string;
  label: string;
  /** Fills its part of the pane. */
  color: string;
  run(): void;
}

interface Props {
  /** Whose card it is. */
  name: string;
  /** They come from the left, the others from the right. */
  start?: readonly CardAction[];
  end?: readonly CardAction[];
  children: ReactNode;
}

const fromTheLeft: readonly (Side | null)[] = ["start", null, "end"];
/** A trackpad goes on telling of a push for a while: it moves a card by one side only. */
const wheelPauseMs = 150;
let wheeledAt = 0;

/** Then a `CardMenu` shows what a finger uncovers. */
const hasMenu = () => window.matchMedia("(any-hover: hover)").matches;

/** How much of the card gives way to them. */
const partOf = (actions: readonly CardAction[]) => Math.min(actions.length, 2) / 4;

/**
 * A card that is pushed aside by a finger, or two on a trackpad. Beside a mouse a `CardMenu` has the same actions; without
 * one a keyboard's Tab uncovers them.
 */
export function SwipeCard({ name, start = [], end = [], children }: Props) {
  const [open, setOpen] = useState<Side | null>(null);
  const parts = { start: partOf(start), end: partOf(end) };
  const { shift, handlers } = useSwipe({ open, onOpen: setOpen, ...parts });
  const resting = open && `${(open === "start" ? 100 : -100) * parts[open]}%`;
  const to = shift === null ? resting : `${shift}px`;
  const onPointerDown = (event: PointerEvent) => {
    // A chart in the card has the finger for itself.
    const isFree = event.pointerType !== "mouse" && !(event.target as Element).closest("figure");
    if (isFree) handlers.onPointerDown(event);
  };
  const onWheel = ({ deltaX, deltaY, timeStamp }: WheelEvent) => {
    const isSame = timeStamp - wheeledAt < wheelPauseMs;
    wheeledAt = timeStamp;
    if (isSame || Math.abs(deltaX) <= Math.abs(deltaY)) return;
    const next = fromTheLeft[fromTheLeft.indexOf(open) + Math.sign(deltaX)];
    if (next === null || (next && parts[next] > 0)) setOpen(next);
  };
  const isInMenu = hasMenu();
  const act = (run: () => void) => {
    setOpen(null);
    run();
  };
  const pane = (side: Side, actions: readonly CardAction[]) =>
    actions.length > 0 && (
      <div
        className={`k-pane ${side}`}
        style={{ width: `${parts[side] * 100}%` }}
        aria-hidden={isInMenu}
        onFocus={() => setOpen(side)}
        onBlur={() => setOpen(null)}
      >
        {actions.map(({ path, label, color, run }) => (
          <button
            key={path}
            type="button"
            tabIndex={isInMenu ? -1 : undefined}
            aria-label={`${label}: ${name}`}
            className="k-tap"
            style={{ background: color }}
            onClick={() => act(run)}
          >
            <Icon path={path} size="l" />
            {label}
          </button>
        ))}
      </div>
    );
  return (
    <div className="k-swipe" {...handlers} onPointerDown={onPointerDown} onWheel={onWheel}>
      <div className={shift === null ? "still" : ""} style={to ? { transform: `translateX(${to})` } : undefined}>
        {pane("start", start)}
        {children}
        {pane("end", end)}
      </div>
    </div>
  );
}

/** What can be done with the card, where there is no finger to swipe with. */
export function CardMenu({ name, actions }: { name: string; actions: readonly CardAction[] }) {
  const [first, ...others] = actions;
  // Long lists are drawn the faster.
  if (!first || !hasMenu()) return null;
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
