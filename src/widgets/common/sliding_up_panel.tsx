/*
 * Draws a page with a panel over its lower edge. The panel's position is a fraction from 0
 * (closed) to 1 (open) in the component's state. Dragging or tapping the grip changes it directly,
 * while other code goes through the controller, which hands 0 or 1 to the function that the
 * mounted panel has attached. Each render copies the fraction back into the controller for its
 * getters.
 */
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";

const closedHeight = 75;
const moveMs = 300;

/** Opens and closes the panel that it was given to. */
export class CustomPanelController {
  /** 0 closed, 1 open. */
  openFraction = 0;
  private _moveTo: ((fraction: 0 | 1) => void) | undefined;
  /**
   * A time on the clock of `performance.now()`. Only `_go` sets it, so a drag doesn't count as
   * animating.
   */
  private _movingUntil = 0;

  attach(moveTo: (fraction: 0 | 1) => void): () => void {
    this._moveTo = moveTo;
    return () => {
      this._moveTo = undefined;
    };
  }

  get isPanelClosed() {
    return this.openFraction <= 0.01;
  }
  get isPanelAnimating() {
    return performance.now() < this._movingUntil;
  }
  open() {
    this._go(1);
  }
  close() {
    this._go(0);
  }

  private _go(fraction: 0 | 1) {
    // Calls during a move or without an attached panel are dropped, not queued.
    if (this.isPanelAnimating || !this._moveTo) return;
    this._movingUntil = performance.now() + moveMs;
    this._moveTo(fraction);
  }
}

interface Props {
  body: ReactNode;
  controller: CustomPanelController;
  floatingButton?: ReactNode;
  panel: ReactNode;
  openHeight: number;
  /** How much of the panel's way the body goes with it. */
  parallax?: number;
  draggable?: boolean;
  onOpened?(): void;
  onClosed?(): void;
}

/** A panel that slides up over a page; closed, its head still shows. */
export function CustomSlidingUpPanel(props: Props) {
  const { body, controller, floatingButton, panel, openHeight, parallax = 0, draggable = true } = props;
  const { onOpened, onClosed } = props;
  const [fraction, setFraction] = useState(0);
  const [dragged, setDragged] = useState(false);
  const start = useRef<{ y: number; fraction: number } | null>(null);
  // The pixels between closed and open. `openHeight` must be above 75, as drags divide by this.
  const travel = openHeight - closedHeight;
  controller.openFraction = fraction;

  // Reports the new state at once, before the slide has ended.
  const settle = (to: 0 | 1) => {
    setDragged(false);
    setFraction(to);
    if (to === 1) onOpened?.();
    else onClosed?.();
  };
  // The effect attaches once per controller. Through this ref its function still reaches the
  // callbacks of the newest render.
  const latest = useRef(settle);
  latest.current = settle;
  useEffect(() => controller.attach((to) => latest.current(to)), [controller]);

  const drag = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      // Keeps the moves coming when the pointer leaves the low grip.
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = { y: event.clientY, fraction };
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      if (!start.current) return;
      setDragged(true);
      // `clientY` grows downwards, so a pull upwards counts as positive. With a travel of 400, a
      // pull of 100 pixels from closed gives 0.25, which opens the panel on release.
      const moved = (start.current.y - event.clientY) / travel;
      setFraction(Math.min(1, Math.max(0, start.current.fraction + moved)));
    },
    onPointerUp() {
      // Where the press began decides the threshold. Without any move the press was a tap, which
      // toggles the panel.
      const from = start.current?.fraction ?? 0;
      start.current = null;
      // A pull of a fifth of the way is meant.
      if (dragged) settle(fraction > (from < 0.5 ? 0.2 : 0.8) ? 1 : 0);
      else settle(from < 0.5 ? 1 : 0);
    },
  };
  const up = fraction * travel;
  // During a drag a transition would make the panel lag behind the finger.
  const transition = dragged ? undefined : `transform ${moveMs}ms ease-out`;
  return (
    <div style={{ position: "relative", height: "100%", overflow: "hidden" }}>
      <div style={{ height: "100%", transition, transform: `translateY(${-up * parallax}px)` }}>{body}</div>
      <div
        style={{
          position: "absolute",
          insetInline: 0,
          top: "100%",
          height: openHeight,
          transition,
          transform: `translateY(${-closedHeight - up}px)`,
          borderRadius: "18px 18px 0 0",
          background: "var(--second)",
          border: "1px solid var(--line)",
          overflow: "hidden",
        }}
      >
        {draggable && (
          <div style={{ height: 28, touchAction: "none", cursor: "grab" }} {...drag}>
            <p className="k-grip" />
          </div>
        )}
        {panel}
      </div>
      {floatingButton && (
        <div style={{ position: "absolute", right: 35, bottom: 25, transition, transform: `translateY(${-up}px)` }}>
          {floatingButton}
        </div>
      )}
    </div>
  );
}
