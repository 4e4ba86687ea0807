import { type DragEndEvent, MouseSensor, TouchSensor } from "@dnd-kit/core";
import { flushSync } from "react-dom";

type SensorConstructorProps = ConstructorParameters<typeof TouchSensor>[0];

/**
 * Makes a drag sensor render the last movement before the drop. On slow phones the dragged element lags behind the
 * finger and would be dropped too early on its way.
 */
function wrapPropsToRenderLastMove(props: SensorConstructorProps): SensorConstructorProps {
  let repeatLastMove: (() => void) | undefined;
  return {
    ...props,
    onMove(coordinates) {
      repeatLastMove = () => flushSync(() => props.onMove(coordinates));
      props.onMove(coordinates);
    },
    onEnd() {
      repeatLastMove?.();
      props.onEnd();
    },
  };
}

export class TouchSensorRenderingLastMove extends TouchSensor {
  constructor(props: SensorConstructorProps) {
    super(wrapPropsToRenderLastMove(props));
  }
}

export class MouseSensorRenderingLastMove extends MouseSensor {
  constructor(props: SensorConstructorProps) {
    super(wrapPropsToRenderLastMove(props));
  }
}

/**
 * Returns the id of the element under the dragged one. The event's `over` may be outdated after a quick last movement.
 */
export const getDropTargetId = ({ collisions }: DragEndEvent) => collisions?.[0]?.id;
