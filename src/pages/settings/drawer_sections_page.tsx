import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  KeyboardSensor,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import {
  arrayMove,
  SortableContext,
  sortableKeyboardCoordinates,
  useSortable,
  verticalListSortingStrategy,
} from "@dnd-kit/sortable";
import { mdiDragHorizontalVariant, mdiEye, mdiEyeOff } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { type DrawerSection, drawerSections } from "../../models/drawer_section.ts";
import { isSectionVisible, orderedSections } from "../../providers/drawer_page_state.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { sectionNames } from "../../widgets/drawer/section_names.ts";

const alwaysThere: DrawerSection[] = ["settings", "about"];

function toggle(section: DrawerSection) {
  const settings = the("SettingsProvider");
  const visible = isSectionVisible(section);
  if (section === "stockMarket") settings.changeStockExchangeInMenu(!visible);
  else if (section === "wiki") settings.showWikiInDrawer = !visible;
  else if (section === "rankedWars") settings.changeRankedWarsInMenu(!visible);
  else if (section === "travel") settings.changeDisableTravelSection(visible);
  else {
    const hidden = settings.drawerSectionHidden.filter((name) => name !== section);
    settings.drawerSectionHidden = visible ? [...hidden, section] : hidden;
  }
}

function reset() {
  const settings = the("SettingsProvider");
  settings.drawerSectionOrder = [...drawerSections];
  settings.changeDisableTravelSection(false);
  settings.changeRankedWarsInMenu(false);
  settings.changeStockExchangeInMenu(false);
  settings.showWikiInDrawer = true;
  settings.drawerSectionHidden = [];
}

/** The drawer's entries: their order by dragging, and which of them show. */
const DrawerSectionsPage = observer(() => {
  const settings = the("SettingsProvider");
  const [asking, setAsking] = useState(false);
  const sections = orderedSections(settings.drawerSectionOrder);
  const sensors = useSensors(
    useSensor(MouseSensor, { activationConstraint: { distance: 5 } }),
    useSensor(TouchSensor, { activationConstraint: { delay: 200, tolerance: 8 } }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  );
  const drop = ({ active, over }: DragEndEvent) => {
    if (!over || active.id === over.id) return;
    const [from, to] = [active.id, over.id].map((id) => sections.indexOf(id as DrawerSection));
    settings.drawerSectionOrder = arrayMove(sections, from!, to!);
  };
  return (
    <PageFrame
      title="Drawer Sections"
      actions={
        <Button color="inherit" onClick={() => setAsking(true)}>
          RESET
        </Button>
      }
    >
      <div className="k-form">
        <DndContext sensors={sensors} collisionDetection={closestCenter} onDragEnd={drop}>
          <SortableContext items={sections} strategy={verticalListSortingStrategy}>
            {sections.map((section) => (
              <Entry key={section} section={section} />
            ))}
          </SortableContext>
        </DndContext>
      </div>
      <KuvoDialog
        open={asking}
        onClose={() => setAsking(false)}
        title="Reset to default?"
        actions={
          <>
            <Button onClick={() => setAsking(false)}>Cancel</Button>
            <Button
              color="error"
              onClick={() => {
                reset();
                setAsking(false);
              }}
            >
              Reset
            </Button>
          </>
        }
      >
        This will restore the default order and visibility for all drawer sections.
      </KuvoDialog>
    </PageFrame>
  );
});

export default DrawerSectionsPage;

const Entry = observer(({ section }: { section: DrawerSection }) => {
  const { setNodeRef, setActivatorNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({
    id: section,
  });
  const visible = isSectionVisible(section);
  const { label, icon } = sectionNames[section];
  return (
    <div
      ref={setNodeRef}
      className="k-card k-opt"
      style={{
        transform: transform ? `translateY(${transform.y}px)` : undefined,
        transition,
        position: "relative",
        zIndex: isDragging ? 1 : undefined,
        boxShadow: isDragging ? "var(--mui-lift-float)" : undefined,
        background: visible ? undefined : "var(--well)",
        marginBottom: 8,
        paddingLeft: 12,
        gap: 0,
        touchAction: "pan-y",
      }}
      {...listeners}
    >
      <span className={visible ? "" : "k-quiet"}>
        <Icon path={icon} />
        {label}
      </span>
      {!alwaysThere.includes(section) && (
        <IconButton
          path={visible ? mdiEye : mdiEyeOff}
          label={`${visible ? "Hide" : "Show"} ${label}`}
          className={visible ? "" : "k-quiet"}
          onTap={() => toggle(section)}
        />
      )}
      <button
        type="button"
        ref={setActivatorNodeRef}
        className="k-tap k-ib"
        style={{ cursor: "grab" }}
        {...attributes}
        aria-label={`Move ${label}`}
      >
        <Icon path={mdiDragHorizontalVariant} />
      </button>
    </div>
  );
});
