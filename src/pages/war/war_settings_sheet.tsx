import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { Sheet, SheetTabs } from "../../widgets/common/sheet.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useTabSwipe } from "../../widgets/common/use_tab_swipe.ts";
import "../../widgets/list_sheet/list_sheet.css";
import { FiltersTab } from "./filters_tab.tsx";
import { SmartScoreTab } from "./smart_score_tab.tsx";
import { SortingTab } from "./sorting_tab.tsx";

const settingsTabs = [
  ["sorting", "Sorting"],
  ["score", "Smart Score"],
  ["filters", "Filters"],
] as const;
/** Tab ids in the order in which the last open tab is stored by index. */
const tabIds = settingsTabs.map(([name]) => name);
const tabViews = { sorting: SortingTab, score: SmartScoreTab, filters: FiltersTab };

/**
 * Sheet with the sort order, smart score and filters of the war roster. Changes apply at once, while the sheet is open.
 */
export const WarSettingsSheet = ({ open, onClose }: { open: boolean; onClose(): void }) => (
  <Sheet open={open} onClose={onClose} height="80%" accessibleName="Sorting, smart score and filters">
    <SettingsSheetContent />
  </Sheet>
);

const SettingsSheetContent = observer(() => {
  const { initialised, warSettings, changeSettings } = the("WarController");
  const [tab] = settingsTabs[warSettings.lastSettingsTabIndex] ?? settingsTabs[0];
  const selectTab = (next: typeof tab) => changeSettings({ lastSettingsTabIndex: tabIds.indexOf(next) });
  const swipeHandlers = useTabSwipe(tabIds, tab, selectTab);
  if (!initialised) return <LoadingMessage />;
  const TabContent = tabViews[tab];
  return (
    <>
      <SheetTabs value={tab} tabs={settingsTabs} onChange={selectTab} />
      <div key={tab} className="ls-pane" {...swipeHandlers}>
        <TabContent />
      </div>
    </>
  );
});
