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
import { droppedOn, FingerSensor, PointerSensor } from "./drag_sensors.ts";
import { Icon } from "./icon.tsx";

interface Props {
  /** One for each row, in their order. */
  ids: string[];
  /** `to` counts in the list without the moved row. */
  onMove(from: number, to: number): void;
  children: ReactNode;
}

/** Rows that the player sorts: by a long press, by the mouse or from the keyboard. */
export function SortableList({ ids, onMove, children }: Props) {
  const sensors = useSensors(
    // Sideways movements are left to the rows.
    useSensor(PointerSensor, { activationConstraint: { distance: { y: 5 }, tolerance: { x: 10 } } }),
    useSensor(FingerSensor, { activationConstraint: { delay: 250, tolerance: 8 } }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  );
  const drop = (event: DragEndEvent) => {
    const [from, to] = [event.active.id, droppedOn(event)].map((id) => ids.indexOf(String(id)));
    if (to !== -1 && from !== to) onMove(from!, to!);
  };
  const at = (active: Active, { id }: Pick<Active, "id">) =>
    `${active.data.current?.name}: place ${ids.indexOf(String(id)) + 1} of ${ids.length}`;
  const announcements: Announcements = {
    onDragStart: ({ active }) => at(active, active),
    onDragOver: ({ active, over }) => at(active, over ?? active),
    onDragEnd: ({ active, over }) => `Moved. ${at(active, over ?? active)}`,
    onDragCancel: ({ active }) => `Not moved. ${at(active, active)}`,
  };
  return (
    <DndContext sensors={sensors} collisionDetection={closestCenter} onDragEnd={drop} accessibility={{ announcements }}>
      <SortableContext items={ids} strategy={verticalListSortingStrategy}>
        {children}
      </SortableContext>
    </DndContext>
  );
}

/** For the row: spread `row` on its element and put `handle` at its end. */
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
    boxShadow: isDragging ? "var(--mui-lift-float)" : undefined,
    touchAction: "pan-y",
    userSelect: "none",
    // An iPhone knows only this one, and would select the words under the finger.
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
  // A menu of the phone's own would end the drag that a long press begins.
  const onContextMenu = (event: MouseEvent) => event.preventDefault();
  return { isDragging, handle, row: { ref: setNodeRef, style, onContextMenu, ...listeners } };
}
