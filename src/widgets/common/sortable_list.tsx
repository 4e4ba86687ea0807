import {
  type Active,
  type Announcements,
  closestCenter,
  DndContext,
  type DragEndEvent,
  KeyboardSensor,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import {
  SortableContext,
  sortableKeyboardCoordinates,
  useSortable,
  verticalListSortingStrategy,
} from "@dnd-kit/sortable";
import { mdiDragHorizontalVariant } from "@mdi/js";
import type { CSSProperties, MouseEvent, ReactNode } from "react";
import { getDropTargetId, MouseSensorRenderingLastMove, TouchSensorRenderingLastMove } from "./drag_sensors.ts";
import { Icon } from "./icon.tsx";

interface Props {
  /** The ids of the rows, in their order. */
  ids: string[];
  /** Called after a row was dropped at another place, with its former and its new index. */
  onRowIndexChange(fromIndex: number, toIndex: number): void;
  children: ReactNode;
}

/** List whose rows the user can reorder with a long press, the mouse or the keyboard. */
export function SortableList({ ids, onRowIndexChange, children }: Props) {
  const sensors = useSensors(
    // Leaves sideways movements to the rows, which may use them for swiping.
    useSensor(MouseSensorRenderingLastMove, { activationConstraint: { distance: { y: 5 }, tolerance: { x: 10 } } }),
    useSensor(TouchSensorRenderingLastMove, { activationConstraint: { delay: 250, tolerance: 8 } }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  );
  const onDrop = (event: DragEndEvent) => {
    const [fromIndex, toIndex] = [event.active.id, getDropTargetId(event)].map((id) => ids.indexOf(String(id)));
    if (toIndex !== -1 && fromIndex !== toIndex) onRowIndexChange(fromIndex!, toIndex!);
  };
  const describePosition = (active: Active, { id }: Pick<Active, "id">) =>
    `${active.data.current?.name}: place ${ids.indexOf(String(id)) + 1} of ${ids.length}`;
  const announcements: Announcements = {
    onDragStart: ({ active }) => describePosition(active, active),
    onDragOver: ({ active, over }) => describePosition(active, over ?? active),
    onDragEnd: ({ active, over }) => `Moved. ${describePosition(active, over ?? active)}`,
    onDragCancel: ({ active }) => `Not moved. ${describePosition(active, active)}`,
  };
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      onDragEnd={onDrop}
      accessibility={{ announcements }}
    >
      <SortableContext items={ids} strategy={verticalListSortingStrategy}>
        {children}
      </SortableContext>
    </DndContext>
  );
}

/**
 * Makes a row of a `SortableList` movable. Returns the props for the row's element (`row`) and the button that moves
 * the row (`handle`), which belongs at its end.
 */
export function useSortableRow(id: string, name: string) {
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({
    id,
    data: { name },
  });
  const style: CSSProperties = {
    transform: transform ? `translateY(${transform.y}px)` : undefined,
    transition,
    position: "relative",
    zIndex: isDragging ? 1 : undefined,
    boxShadow: isDragging ? "var(--mui-boxShadow-float)" : undefined,
    touchAction: "pan-y",
    userSelect: "none",
    // Prevents text selection by a long press on iPhones, which support only this prefixed property.
    WebkitUserSelect: "none",
  };
  const handle = (
    <button
      type="button"
      ref={setActivatorNodeRef}
      className="k-tap k-ib"
      style={{ cursor: "grab" }}
      {...attributes}
      aria-label={`Move ${name}`}
    >
      <Icon path={mdiDragHorizontalVariant} />
    </button>
  );
  // Suppresses the browser's context menu, which would end the drag that a long press has started.
  const onContextMenu = (event: MouseEvent) => event.preventDefault();
  return { isDragging, handle, row: { ref: setNodeRef, style, onContextMenu, ...listeners } };
}
