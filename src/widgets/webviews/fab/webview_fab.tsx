import "./fab.css";
import { mdiClose, mdiTab } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState } from "react";
import { the } from "../../../config/registry.ts";
import { Icon } from "../../common/icon.tsx";
import { useLongPress } from "../../common/use_long_press.ts";
import { useTapCounter } from "../screen/use_tap_counter.ts";
import { FabSettings, fabActionIcons } from "./fab_settings.ts";
import {
  getActionPositions,
  getFanOffset,
  getLabelEnd,
  getLabelSide,
  keepOnScreen,
  type Position,
  type Size,
} from "./fan_layout.ts";

/** Movement in pixels from which on a press becomes a drag. It also ends a long press. */
const minDragDistance = 10;
const labelGap = 4;

/** The floating button over web pages, if it is switched on. */
export const WebviewFab = observer(() => {
  const { fabEnabled, fabShownNow, fabOnlyFullScreen, currentUiMode } = the("WebViewProvider");
  const shown = fabEnabled && fabShownNow && (!fabOnlyFullScreen || currentUiMode === "fullScreen");
  return shown ? <FabArea /> : null;
});

/** Measures the browser's area, in which the floating button can be moved. */
function FabArea() {
  const area = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<Size | null>(null);
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    // A hidden browser has no size. The last size is kept, so that the button doesn't move.
    const observer = new ResizeObserver(() => {
      if (element.clientWidth > 0) setSize({ width: element.clientWidth, height: element.clientHeight });
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={area} className="w-fab-area">
      {size && <ExpandableFab size={size} />}
    </div>
  );
}

/** Returns the state and event handlers for dragging the button. Its position is saved at the end of the drag. */
function useDrag(corner: Position, size: Size, onMoved: (corner: Position) => void) {
  const [dragged, setDragged] = useState<Position | null>(null);
  const start = useRef({ x: 0, y: 0, corner, down: false });
  const clickFollows = useRef(false);
  /** The latest position. The state may not contain it yet when the drag ends. */
  const latestPosition = useRef<Position | null>(null);
  const setPosition = (to: Position | null) => {
    latestPosition.current = to;
    setDragged(to);
  };
  const endDrag = () => {
    start.current.down = false;
    if (latestPosition.current) onMoved(latestPosition.current);
    setPosition(null);
  };
  const onMove = (event: PointerEvent<HTMLElement>) => {
    // The mouse button may have been released outside this button, which then got no event.
    if (event.buttons === 0) start.current.down = false;
    const { x, y, corner, down } = start.current;
    const offset = { x: event.clientX - x, y: event.clientY - y };
    if (!down || (!latestPosition.current && Math.hypot(offset.x, offset.y) <= minDragDistance)) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    clickFollows.current = true;
    setPosition(keepOnScreen({ x: corner.x + offset.x, y: corner.y + offset.y }, size));
  };
  return {
    corner: dragged ?? corner,
    isDragged: dragged !== null,
    handlers: {
      onPointerDown({ clientX, clientY }: PointerEvent) {
        start.current = { x: clientX, y: clientY, corner, down: true };
        clickFollows.current = false;
      },
      onPointerMove: onMove,
      // A fast mouse may leave the button before its first move event.
      onPointerLeave: onMove,
      onPointerUp: endDrag,
      onPointerCancel: endDrag,
      onClickCapture(event: { stopPropagation(): void }) {
        if (clickFollows.current) event.stopPropagation();
        clickFollows.current = false;
      },
    },
  };
}

const ExpandableFab = observer(({ size }: { size: Size }) => {
  const browser = the("WebViewProvider");
  const { fabButtonCount: count, fabDirection: direction, fabSavedPositionXY } = browser;
  const [isOpen, setOpen] = useState(false);
  const [x = 100, y = 100] = fabSavedPositionXY;
  const visibleCorner = keepOnScreen({ x, y }, size);

  const save = (corner: Position) => {
    browser.fabSavedPositionXY = [Math.trunc(corner.x), Math.trunc(corner.y)];
  };
  // Rotating the device or opening the keyboard may leave the saved position outside the screen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the place counts, not the objects that hold it
  useEffect(() => {
    if (visibleCorner.x !== x || visibleCorner.y !== y) save(visibleCorner);
  }, [visibleCorner.x, visibleCorner.y, x, y]);

  const { corner, isDragged, handlers } = useDrag(visibleCorner, size, save);
  const fanElement = useRef<HTMLDivElement>(null);
  const [labelWidths, setLabelWidths] = useState<number[]>([]);
  const toggle = () => {
    const labels = fanElement.current?.querySelectorAll<HTMLElement>(".w-word") ?? [];
    setLabelWidths(Array.from(labels, (word) => word.offsetWidth + labelGap));
    setOpen(!isOpen);
  };
  const onTap = useTapCounter((taps) => {
    if (taps === 1) toggle();
    else FabSettings.getCallbackForAction(taps === 2 ? browser.fabDoubleTapAction : browser.fabTripleTapAction)?.();
  });
  const longPressHandlers = useLongPress(() => {
    browser.fabShownNow = false;
  });
  const wasOpen = useRef(isOpen);
  useEffect(() => {
    if (wasOpen.current === isOpen) return;
    wasOpen.current = isOpen;
    // Moves the focus to the button that has replaced the focused one.
    fanElement.current?.querySelector<HTMLElement>(isOpen ? ".w-fab-close" : ".w-fab-main")?.focus();
  }, [isOpen]);

  const actionPositions = getActionPositions(count, direction);
  const labelEnds = actionPositions.map((spot, slot) => getLabelEnd(spot, direction, labelWidths[slot] ?? 0));
  const fanOffset = isOpen ? getFanOffset(corner, [...actionPositions, ...labelEnds], size) : { x: 0, y: 0 };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the button in the middle closes it too */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the button in the middle closes it too */}
      {isOpen && <div className="w-dim" onClick={toggle} />}
      <div
        ref={fanElement}
        className={`w-fab ${isOpen ? "out" : ""} ${isDragged ? "dragged" : ""}`}
        style={{ "--x": `${corner.x + fanOffset.x}px`, "--y": `${corner.y + fanOffset.y}px` } as CSSProperties}
        {...handlers}
      >
        <div inert={!isOpen}>
          <button type="button" className="k-tap w-round w-fab-close" aria-label="Close the actions" onClick={onTap}>
            <Icon path={mdiClose} size="l" />
          </button>
          {FabSettings.actions.map((action, slot) => (
            <ActionButton
              // biome-ignore lint/suspicious/noArrayIndexKey: an action may stand in several slots, which never move
              key={slot}
              {...fabActionIcons[action]}
              spot={actionPositions[slot]!}
              side={getLabelSide(actionPositions[slot]!, direction)}
              run={FabSettings.getCallbackForAction(action)}
              onDisabled={toggle}
            />
          ))}
        </div>
        <button
          type="button"
          className="k-tap w-round w-fab-main"
          aria-label="Browser actions"
          aria-expanded={isOpen}
          inert={isOpen}
          onClick={onTap}
          {...longPressHandlers}
        >
          <Icon path={mdiTab} size="l" />
        </button>
      </div>
    </>
  );
});

interface ActionProps {
  icon: string;
  label: string;
  spot: Position;
  side: string;
  run: (() => void) | undefined;
  onDisabled(): void;
}

function ActionButton({ icon, label, spot, side, run, onDisabled }: ActionProps) {
  return (
    <button
      type="button"
      className="k-tap w-round w-fab-action"
      style={
        {
          "--dx": `${spot.x}px`,
          "--dy": `${spot.y}px`,
          "--outwards": Math.sign(Math.round(spot.x)),
        } as CSSProperties
      }
      aria-disabled={run === undefined}
      onClick={run ?? onDisabled}
    >
      <Icon path={icon} size="l" />
      <span className={`w-word ${side}`}>{label}</span>
    </button>
  );
}
