import { type DragEndEvent, MouseSensor, TouchSensor } from "@dnd-kit/core";
import { flushSync } from "react-dom";

type SensorProps = ConstructorParameters<typeof TouchSensor>[0];

/** On a slow phone the dragged thing lags behind: before it is dropped, it gets to where the finger lets go. */
function toTheEnd(props: SensorProps): SensorProps {
  let arrive: (() => void) | undefined;
  return {
    ...props,
    onMove(place) {
      arrive = () => flushSync(() => props.onMove(place));
      props.onMove(place);
    },
    onEnd() {
      arrive?.();
      props.onEnd();
    },
  };
}

export class FingerSensor extends TouchSensor {
  constructor(props: SensorProps) {
    super(toTheEnd(props));
  }
}

export class PointerSensor extends MouseSensor {
  constructor(props: SensorProps) {
    super(toTheEnd(props));
  }
}

/** What lies under it now; `over` may still be what lay there before. */
export const droppedOn = ({ collisions }: DragEndEvent) => collisions?.[0]?.id;
