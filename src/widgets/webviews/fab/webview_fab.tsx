import "./fab.css";
import { mdiClose, mdiTab } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState } from "react";
import { the } from "../../../config/registry.ts";
import { Icon } from "../../common/icon.tsx";
import { useLongPress } from "../../common/use_long_press.ts";
import { useTapCounter } from "../screen/use_tap_counter.ts";
import { FabSettings, fabActionIconsAndLabels } from "./fab_settings.ts";
import {
  clampFabPositionToScreen,
  getActionOffsetsFromFab,
  getFanOnScreenOffset,
  getLabelEndPosition,
  getLabelSide,
  type Position,
  type Size,
} from "./fan_layout.ts";

/** Movement in pixels that turns a press into a drag. */
const minDragDistance = 10;
const labelGap = 4;

/** The floating button over web pages, if it is switched on. */
export const WebviewFab = observer(() => {
  const { fabEnabled, fabShownNow, fabOnlyFullScreen, currentUiMode } = the("WebViewProvider");
  const isFabShown = fabEnabled && fabShownNow && (!fabOnlyFullScreen || currentUiMode === "fullScreen");
  return isFabShown ? <FabDragArea /> : null;
});

/** Measures the browser's area, in which the floating button can be moved. */
function FabDragArea() {
  const areaRef = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<Size | null>(null);
  useEffect(() => {
    const element = areaRef.current;
    if (!element) return;
    // Keeps the last size while the browser is hidden and has none, so that the button doesn't move.
    const resizeObserver = new ResizeObserver(() => {
      if (element.clientWidth > 0) setSize({ width: element.clientWidth, height: element.clientHeight });
    });
    resizeObserver.observe(element);
    return () => resizeObserver.disconnect();
  }, []);
  return (
    <div ref={areaRef} className="w-fab-area">
      {size && <ExpandableFab size={size} />}
    </div>
  );
}

/** Returns the state and event handlers for dragging the button. Its position is saved at the end of the drag. */
function useDrag(corner: Position, size: Size, onMoved: (corner: Position) => void) {
  const [draggedCorner, setDragged] = useState<Position | null>(null);
  const dragStart = useRef({ x: 0, y: 0, corner, down: false });
  const isNextClickIgnored = useRef(false);
  /** The latest position. The state may not contain it yet when the drag ends. */
  const latestPosition = useRef<Position | null>(null);
  const setPosition = (to: Position | null) => {
    latestPosition.current = to;
    setDragged(to);
  };
  const endDrag = () => {
    dragStart.current.down = false;
    if (latestPosition.current) onMoved(latestPosition.current);
    setPosition(null);
  };
  const onMove = (event: PointerEvent<HTMLElement>) => {
    // Ends the drag if the mouse button was released outside this button, which got no event then.
    if (event.buttons === 0) dragStart.current.down = false;
    const { x, y, corner, down } = dragStart.current;
    const dragOffset = { x: event.clientX - x, y: event.clientY - y };
    if (!down || (!latestPosition.current && Math.hypot(dragOffset.x, dragOffset.y) <= minDragDistance)) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    isNextClickIgnored.current = true;
    setPosition(clampFabPositionToScreen({ x: corner.x + dragOffset.x, y: corner.y + dragOffset.y }, size));
  };
  return {
    corner: draggedCorner ?? corner,
    isDragged: draggedCorner !== null,
    handlers: {
      onPointerDown({ clientX, clientY }: PointerEvent) {
        dragStart.current = { x: clientX, y: clientY, corner, down: true };
        isNextClickIgnored.current = false;
      },
      onPointerMove: onMove,
      // Starts the drag also if a fast mouse leaves the button before its first move event.
      onPointerLeave: onMove,
      onPointerUp: endDrag,
      onPointerCancel: endDrag,
      onClickCapture(event: { stopPropagation(): void }) {
        if (isNextClickIgnored.current) event.stopPropagation();
        isNextClickIgnored.current = false;
      },
    },
  };
}

const ExpandableFab = observer(({ size }: { size: Size }) => {
  const browser = the("WebViewProvider");
  const { fabButtonCount: count, fabDirection: direction, fabSavedPositionXY } = browser;
  const [isOpen, setOpen] = useState(false);
  const [x = 100, y = 100] = fabSavedPositionXY;
  const visibleCorner = clampFabPositionToScreen({ x, y }, size);

  const savePosition = (corner: Position) => {
    browser.fabSavedPositionXY = [Math.trunc(corner.x), Math.trunc(corner.y)];
  };
  // Saves the corrected position if the saved one is outside the screen, e.g. after rotating the device.
  // biome-ignore lint/correctness/useExhaustiveDependencies: depends on the coordinates, not on the identity of their objects
  useEffect(() => {
    if (visibleCorner.x !== x || visibleCorner.y !== y) savePosition(visibleCorner);
  }, [visibleCorner.x, visibleCorner.y, x, y]);

  const { corner, isDragged, handlers } = useDrag(visibleCorner, size, savePosition);
  const fanElement = useRef<HTMLDivElement>(null);
  const [labelWidths, setLabelWidths] = useState<number[]>([]);
  const toggleFan = () => {
    const labelElements = fanElement.current?.querySelectorAll<HTMLElement>(".w-word") ?? [];
    setLabelWidths(Array.from(labelElements, (word) => word.offsetWidth + labelGap));
    setOpen(!isOpen);
  };
  const onTap = useTapCounter((taps) => {
    if (taps === 1) toggleFan();
    else FabSettings.getCallbackForAction(taps === 2 ? browser.fabDoubleTapAction : browser.fabTripleTapAction)?.();
  });
  const longPressHandlers = useLongPress(() => {
    browser.fabShownNow = false;
  });
  const wasFanOpen = useRef(isOpen);
  useEffect(() => {
    if (wasFanOpen.current === isOpen) return;
    wasFanOpen.current = isOpen;
    // Moves the focus to the button that has replaced the focused one.
    fanElement.current?.querySelector<HTMLElement>(isOpen ? ".w-fab-close" : ".w-fab-main")?.focus();
  }, [isOpen]);

  const actionPositions = getActionOffsetsFromFab(count, direction);
  const labelEnds = actionPositions.map((position, slot) =>
    getLabelEndPosition(position, direction, labelWidths[slot] ?? 0),
  );
  const fanOffset = isOpen ? getFanOnScreenOffset(corner, [...actionPositions, ...labelEnds], size) : { x: 0, y: 0 };
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the fan's close button does the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the fan's close button does the same */}
      {isOpen && <div className="w-dim" onClick={toggleFan} />}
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
              // biome-ignore lint/suspicious/noArrayIndexKey: the same action may be in several slots, whose order is fixed
              key={slot}
              {...fabActionIconsAndLabels[action]}
              position={actionPositions[slot]!}
              labelSide={getLabelSide(actionPositions[slot]!, direction)}
              run={FabSettings.getCallbackForAction(action)}
              onDisabledTap={toggleFan}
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
  position: Position;
  labelSide: string;
  run: (() => void) | undefined;
  onDisabledTap(): void;
}

function ActionButton({ icon, label, position, labelSide, run, onDisabledTap }: ActionProps) {
  return (
    <button
      type="button"
      className="k-tap w-round w-fab-action"
      style={
        {
          "--dx": `${position.x}px`,
          "--dy": `${position.y}px`,
          "--outwards": Math.sign(Math.round(position.x)),
        } as CSSProperties
      }
      aria-disabled={run === undefined}
      onClick={run ?? onDisabledTap}
    >
      <Icon path={icon} size="l" />
      <span className={`w-word ${labelSide}`}>{label}</span>
    </button>
  );
}
