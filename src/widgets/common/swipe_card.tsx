import "./swipe_card.css";
import { mdiDotsVertical } from "@mdi/js";
import { type PointerEvent, type ReactNode, useState, type WheelEvent } from "react";
import { Icon } from "./icon.tsx";
import { IconButton } from "./icon_button.tsx";
import { MenuButton } from "./menu_button.tsx";
import { type UncoveredCardSide, useCardSwipe } from "./use_card_swipe.ts";

export interface CardAction {
  icon: string;
  label: string;
  /** Background colour of the action's button. */
  color: string;
  run(): void;
}

interface Props {
  /** Name of the player or item on the card, for screen readers. */
  name: string;
  /** `startActions` are the actions at the left edge, `endActions` those at the right edge. */
  startActions?: readonly CardAction[];
  endActions?: readonly CardAction[];
  children: ReactNode;
}

/**
 * The states of a card: which side is uncovered, or null for none. A trackpad swipe moves on to the neighbouring state.
 */
const cardStatesInSwipeOrder: readonly (UncoveredCardSide | null)[] = ["start", null, "end"];
/** Maximum pause in ms between the wheel events of one trackpad swipe. A swipe opens or closes only one side. */
const maxWheelPauseMs = 150;
let lastWheelEventAt = 0;

/**
 * Returns whether the device has a mouse. `CardMenuForMouse` then offers the actions that are uncovered by a swipe on
 * touch screens.
 */
const hasMouse = () => window.matchMedia("(any-hover: hover)").matches;

/** Returns how far the card moves aside for its actions, as a fraction of its width. */
const getActionsFraction = (actions: readonly CardAction[]) => Math.min(actions.length, 2) / 4;

/**
 * A card that the user swipes sideways to uncover actions, with a finger or on a trackpad. For mouse users,
 * `CardMenuForMouse` offers the same actions. On devices without a mouse, a keyboard's Tab key uncovers them.
 */
export function SwipeCard({ name, startActions = [], endActions = [], children }: Props) {
  const [openSide, setOpenSide] = useState<UncoveredCardSide | null>(null);
  const actionsFractions = { start: getActionsFraction(startActions), end: getActionsFraction(endActions) };
  const { start: startFraction, end: endFraction } = actionsFractions;
  const { shift, handlers } = useCardSwipe({
    openSide,
    onOpenSideChange: setOpenSide,
    widthFractionOfStartActions: startFraction,
    widthFractionOfEndActions: endFraction,
  });
  const openOffset = openSide && `${(openSide === "start" ? 100 : -100) * actionsFractions[openSide]}%`;
  const cardOffset = shift === null ? openOffset : `${shift}px`;
  const onPointerDown = (event: PointerEvent) => {
    // Ignores touches on charts, which handle them themselves.
    const canSwipe = event.pointerType !== "mouse" && !(event.target as Element).closest("figure");
    if (canSwipe) handlers.onPointerDown(event);
  };
  const onWheel = ({ deltaX, deltaY, timeStamp }: WheelEvent) => {
    const isSameSwipe = timeStamp - lastWheelEventAt < maxWheelPauseMs;
    lastWheelEventAt = timeStamp;
    if (isSameSwipe || Math.abs(deltaX) <= Math.abs(deltaY)) return;
    const newSide = cardStatesInSwipeOrder[cardStatesInSwipeOrder.indexOf(openSide) + Math.sign(deltaX)];
    if (newSide === null || (newSide && actionsFractions[newSide] > 0)) setOpenSide(newSide);
  };
  const hasCardMenu = hasMouse();
  const closeAndRun = (run: () => void) => {
    setOpenSide(null);
    run();
  };
  const renderActions = (side: UncoveredCardSide, actions: readonly CardAction[]) =>
    actions.length > 0 && (
      <div
        className={`k-pane ${side}`}
        style={{ width: `${actionsFractions[side] * 100}%` }}
        aria-hidden={hasCardMenu}
        onFocus={() => setOpenSide(side)}
        onBlur={() => setOpenSide(null)}
      >
        {actions.map(({ icon, label, color, run }) => (
          <button
            key={icon}
            type="button"
            tabIndex={hasCardMenu ? -1 : undefined}
            aria-label={`${label}: ${name}`}
            className="k-tap"
            style={{ background: color }}
            onClick={() => closeAndRun(run)}
          >
            <Icon path={icon} size="l" />
            {label}
          </button>
        ))}
      </div>
    );
  return (
    <div className="k-swipe" {...handlers} onPointerDown={onPointerDown} onWheel={onWheel}>
      <div
        className={shift === null ? "still" : ""}
        style={cardOffset ? { transform: `translateX(${cardOffset})` } : undefined}
      >
        {renderActions("start", startActions)}
        {children}
        {renderActions("end", endActions)}
      </div>
    </div>
  );
}

/** Menu with the actions of a `SwipeCard`, for devices with a mouse. */
export function CardMenuForMouse({ name, actions }: { name: string; actions: readonly CardAction[] }) {
  const [firstAction, ...otherActions] = actions;
  // Renders nothing on touch devices, which don't need the menu. Long lists render faster without it.
  if (!firstAction || !hasMouse()) return null;
  return (
    <span className="k-card-menu">
      {otherActions.length === 0 ? (
        <IconButton icon={firstAction.icon} label={`${firstAction.label}: ${name}`} onTap={firstAction.run} />
      ) : (
        <MenuButton isSmall iconSize="s" icon={mdiDotsVertical} label={`More for ${name}`} actions={actions} />
      )}
    </span>
  );
}
