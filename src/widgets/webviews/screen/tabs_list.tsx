import { DndContext, type DragEndEvent, useSensor, useSensors } from "@dnd-kit/core";
import { horizontalListSortingStrategy, SortableContext, useSortable } from "@dnd-kit/sortable";
import { observer } from "mobx-react-lite";
import { type RefObject, useEffect, type WheelEvent } from "react";
import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { middleMouseButton } from "../../../utils/middle_click_paste.ts";
import {
  getDropTargetId,
  MouseSensorRenderingLastMove,
  TouchSensorRenderingLastMove,
} from "../../common/drag_sensors.ts";
import { toggleMenu } from "./tab_bar_menu.tsx";
import { showLockedTabWarning } from "./tab_lock.ts";
import { getTabLabel, TabTileContent } from "./tab_tile.tsx";
import { useTapCounter } from "./use_tap_counter.ts";

/** Width in pixels of a tab with an icon. */
const tileWidth = 44;
const dragSensorOptions = { activationConstraint: { delay: 400, tolerance: 8 } };

/** Scrolls the tabs sideways with a mouse wheel, which only scrolls up and down by itself. */
function scrollTabsByWheel({ currentTarget: row, deltaX, deltaY, deltaMode }: WheelEvent) {
  if (deltaX === 0) row.scrollLeft += deltaY * (deltaMode === 0 ? 1 : tileWidth);
}

/** The tabs after the main one. After a long press, a tab can be dragged to another position. */
export const TabsList = observer(() => {
  const browser = the("WebViewProvider");
  const dragSensors = useSensors(
    useSensor(MouseSensorRenderingLastMove, dragSensorOptions),
    useSensor(TouchSensorRenderingLastMove, dragSensorOptions),
  );
  const tabs = browser.tabList.slice(1);
  const getTabIndex = (uid: unknown) => browser.tabList.findIndex((tab) => tab.tabUid === uid);

  const moveTab = (event: DragEndEvent) => {
    const [from, to] = [getTabIndex(event.active.id), getTabIndex(getDropTargetId(event))];
    if (to !== -1 && from !== to) browser.reorderTabs(from, to);
  };
  return (
    <div className="k-tabs-row" role="tablist" aria-label="Tabs" onWheel={scrollTabsByWheel}>
      <DndContext
        sensors={dragSensors}
        onDragEnd={moveTab}
        accessibility={{ screenReaderInstructions: { draggable: "" } }}
      >
        <SortableContext items={tabs.map((tab) => tab.tabUid)} strategy={horizontalListSortingStrategy}>
          {tabs.map((tab, index) => (
            <SortableTab key={tab.tabUid} tab={tab} index={index + 1} />
          ))}
        </SortableContext>
      </DndContext>
    </div>
  );
});

/** Scrolls the current tab into view, and keeps it visible when its title becomes longer. */
function useScrollIntoView(elementRef: RefObject<HTMLElement | null>, isCurrent: boolean, index: number) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a tab that has moved is scrolled into view again
  useEffect(() => {
    const tabElement = elementRef.current;
    const row = tabElement?.parentElement;
    if (!isCurrent || !tabElement || !row) return;
    let shouldScroll = true;
    const observer = new ResizeObserver(() => {
      const [tileRect, rowRect] = [tabElement.getBoundingClientRect(), row.getBoundingClientRect()];
      // Doesn't scroll if the current tab was out of view: the user may be looking through the others.
      const isInView = tileRect.right > rowRect.left && tileRect.left < rowRect.right;
      if (shouldScroll || isInView)
        row.scrollLeft += Math.min(tileRect.left - rowRect.left, Math.max(tileRect.right - rowRect.right, 0));
      // Scrolls again when the browser is shown, as the tabs of a hidden browser have no size.
      shouldScroll = tileRect.width === 0;
    });
    observer.observe(tabElement);
    return () => observer.disconnect();
  }, [isCurrent, index]);
}

const SortableTab = observer(({ tab, index }: { tab: TabDetails; index: number }) => {
  const browser = the("WebViewProvider");
  const { node, setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: tab.tabUid });
  const closeUnlessLocked = () => {
    if (tab.isLocked) showLockedTabWarning(tab);
    else browser.removeTab({ position: index });
  };
  const onTap = useTapCounter((taps) => {
    if (taps === 1) {
      browser.verticalMenuClose();
      browser.activateTab(index);
    } else if (taps === 2) toggleMenu(index);
    else closeUnlessLocked();
  });
  const isCurrent = browser.currentTab === index;
  const title = tab.pageTitle || tab.url;
  useScrollIntoView(node, isCurrent, index);
  return (
    <button
      ref={setNodeRef}
      type="button"
      role="tab"
      aria-selected={isCurrent}
      // Names the tab by its custom name if the tile shows one, else by the page title.
      aria-label={getTabLabel(tab, (tab.customNameInTab && tab.customName) || title)}
      title={title}
      data-menu={index}
      className={`k-tap k-tile ${isCurrent ? "on" : ""}`}
      style={{
        transform: transform ? `translateX(${transform.x}px)` : undefined,
        transition,
        zIndex: isDragging ? 1 : undefined,
        opacity: isDragging ? 0.8 : undefined,
      }}
      onClick={onTap}
      onAuxClick={({ button }) => button === middleMouseButton && closeUnlessLocked()}
      // Suppresses the device's own menu for a long press, which would end the drag.
      onContextMenu={(event) => event.preventDefault()}
      {...listeners}
    >
      <TabTileContent tab={tab} />
    </button>
  );
});
